export const WECHAT_BINDING_BEGIN = 'desktop.wechat-binding.begin'
export const WECHAT_BINDING_CANCEL = 'desktop.wechat-binding.cancel'
export const WECHAT_BINDING_CALLBACK = 'desktop.wechat-binding.callback'
export const SOCIAL_OAUTH_OPEN = 'desktop.social-oauth.open'

/** Answers whether the user may leave their account or organisation, after asking them where work would be lost. */
export const DESKTOP_SIGN_OUT_PATH = '/api/desktop/account/sign-out'

/** What the user leaves it by; without it they sign out. */
export type AccountLeaving = 'sign-out' | 'switch-organisation'

declare global {
  interface Window {
    kvrDesktopWechatBinding?: DesktopWechatBindingBridge
    kvrDesktopSocialOAuth?: { open(request: unknown): Promise<DesktopSocialOAuthAnswer> }
  }
}

export interface DesktopWechatCallback {
  state: string
  code: string
}

interface DesktopWechatBindingBridge {
  begin(state: string): Promise<void>
  cancel(state: string): Promise<void>
  onCallback(listener: (callback: DesktopWechatCallback) => void): () => void
}

export interface DesktopSocialOAuthAnswer {
  platform: string
  accepted: boolean
  errorCode?: string
}
