// The maker's services for `npm run demo`. They keep what they hold beside the application's data, and end with
// their starter, who hears of the settings that lead to them.
import { DEMO_ACCOUNT, startServices } from 'velquarin-services'
import { defaultDesktopUserDataDirectory } from '../src/launch/app-identity.ts'

/** Always the same: the application knows by the address whose sign-in it keeps. */
const PORT = 43180

const { username, password, phone } = DEMO_ACCOUNT
const folder = `${defaultDesktopUserDataDirectory()}-services`
const tell = (line) => console.log(`\x1b[1m[services]\x1b[0m ${line}`)

const services = await startServices({ folder, port: PORT, tell }).catch((error) => {
  if (error.code !== 'EADDRINUSE') throw error
  console.error(`Port ${PORT} is taken, perhaps by another "npm run demo".`)
  process.exit(1)
})
const { url } = services
const { data: trusted } = await (await fetch(`${url}/git-trust`)).json()

// A terminal interrupts the application too, which still needs them until it has ended.
process.on('SIGINT', () => undefined)
process.once('disconnect', () => services.close())
tell(`Sign in as ${username} with the password ${password}. What is sent to a phone, as to ${phone}, appears here.`)
process.send({
  VELQUARIN_BASE_URL: url,
  VELQUARIN_WECHAT_URL: url,
  GIT_SSL_CAINFO: trusted.caFile,
  npm_config_registry: `${url}/registry/`,
  pnpm_config_registry: `${url}/registry/`,
})
