/**
 * What the page of the main window tells of itself, so that the main process knows whether the user can use it:
 * what is in sight, what went wrong, and what a click or a key would reach. Nothing of its content is among it.
 */

/** One way, from the page. */
export const INCIDENT_SURFACE = 'desktop.incident.surface'
export const INCIDENT_LOGIN = 'desktop.incident.login'
/** To the page, which replies once to each. */
export const INTERACTION_PROBE = 'desktop.interaction.probe'
export const INTERACTION_REPLY = 'desktop.interaction.reply'

declare global {
  interface Window {
    /** For the sign-in page: a request of it got no usable answer. */
    velquarinLoginTransportFailure?(failure: LoginTransportFailure): void
  }
}

export type Surface = 'login' | 'workspace' | 'empty'

export type SurfaceEvidence =
  | { event: 'surface'; surface: Surface }
  /** One that was not caught. */
  | { event: 'error'; message: string; stack: string }

export interface LoginTransportFailure {
  route: string
  action: string
  method: string
  durationMs: number
  /** Null when no answer came. */
  httpStatus: number | null
  requestId: string | null
  message: string
  stackTrace: string
}

/** What an element is to a user who clicks or types. */
export const targetTypes = [
  'none',
  'dialog',
  'backdrop',
  'viewport-layer',
  'inert',
  'field',
  'control',
  'iframe',
  'page',
] as const

export type TargetType = (typeof targetTypes)[number]

/** The product's dialogs; the first that matches names one. */
export const dialogSelectors = {
  'create-project': '.kvrDesktopProjectDialog',
  'sign-in': '.kvrVlqLogin',
  'remote-control': '[aria-label="远程控制"], [aria-label="Remote Control"]',
  'invite-colleagues': '.vlq-friendInvite',
  'automation-editor': '.vlq-automationEditor',
  'switch-organization': '.vlq-orgDialog',
  'sign-out': '.vlq-confirm[aria-labelledby="vlq-logout-title"]',
  'account-menu': '.vlq-accountMenu',
  'account-security': '.kvrVlqSecurityOverlay [role="dialog"]',
  'create-website': '.vlq-workspaceModal:has(.vlq-websiteCreateForm)',
  'cloud-setup': '.vlq-workspaceModal:has(.vlq-cloudSetupForm)',
  'workspace-dialog': '.vlq-workspaceModal',
  market: '.kvrMarketOverlay',
  'bot-market': '.bt-market',
  'bot-settings': '.bt-settings',
  'bot-memory': '.bt-mem',
  'bot-create': '.bt-create',
  'bot-new-chat': '.bt-newchat',
  'bot-search': '.bt-palette',
  'bot-avatar': '.bt-avedit',
  'bot-dialog': '.bt-dialog',
  settings: '[data-shortcut-modal="settings"]',
  shortcuts: '[data-shortcut-modal="shortcuts"]',
  sidebar: '[data-shortcut-modal="sidebar"]',
} as const

export type DialogId = keyof typeof dialogSelectors | 'menu' | 'unknown-dialog'

export const dialogIds = [...Object.keys(dialogSelectors), 'menu', 'unknown-dialog'] as DialogId[]

/** Whose dialog it is when nothing but the dimmed layer is there. */
export const backdropOwners = {
  '.vlq-workspaceModalLayer': 'workspace-dialog',
  '.vlq-automationBackdrop': 'automation-editor',
  '.vlq-orgModalLayer': 'switch-organization',
  '.kvrDesktopProjectOverlay': 'create-project',
  '.kvrVlqSecurityOverlay': 'account-security',
} as const satisfies Record<string, DialogId>

/** What the user has done since the probe before. */
export interface SeenInput {
  lastPointer: TargetType
  lastPointerDialog: DialogId | null
  keyDown: boolean
}

export interface InteractionSnapshot extends SeenInput {
  /** Whose the centre, the focus and the last click are. */
  dialogs: DialogId[]
  center: TargetType
  centerDialog: DialogId | null
  focus: TargetType
  focusInDialog: boolean
  workspaceInert: boolean
  pointerDisabled: boolean
}

/** The page painted nothing in time, or could not be looked at. */
export interface InteractionNoFrame extends SeenInput {
  kind: 'no-frame'
}

/** Null when the page failed to answer. */
export type InteractionReply = 'heartbeat' | InteractionSnapshot | InteractionNoFrame | null

/** Whether something may lie between the user and the page. */
export function isBlocking({ dialogs, workspaceInert, pointerDisabled, center }: InteractionSnapshot): boolean {
  return dialogs.length > 0 || workspaceInert || pointerDisabled || isBlocker(center)
}

export function isBlocker(target: TargetType): boolean {
  return target === 'backdrop' || target === 'viewport-layer' || target === 'inert'
}
