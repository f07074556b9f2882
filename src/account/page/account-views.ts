/** What hardly any start shows: these come together with the first need of one, see `later-views.tsx`. */
export { DesktopAccountSettings } from './DesktopAccountSettings.tsx'
export { DesktopRegistration } from './DesktopRegistration.tsx'
export { TenantSelection } from './TenantSelection.tsx'
export { DesktopWechatLogin } from './wechat/DesktopWechatLogin.tsx'
