import accountSecurity from './DesktopAccountSecurity.css?inline'
import accountSettings from './DesktopAccountSettings.css?inline'
import accountUsage from './DesktopAccountUsage.css?inline'
import signIn from './DesktopAuthGate.css?inline'
import registration from './DesktopRegistration.css?inline'
import passwordRecovery from './password-recovery.css?inline'
import wechatLogin from './wechat/DesktopWechatLogin.css?inline'

/** Of all that has to do with the account. A later sheet may change what an earlier one says. */
export const accountStyles = [
  signIn,
  passwordRecovery,
  wechatLogin,
  accountSettings,
  accountUsage,
  registration,
  accountSecurity,
  // Nothing may come above the sign-in.
  '.kvrVlqLogin { z-index: 2147483647; }',
].join('\n')
