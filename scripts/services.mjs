// The maker's services for `npm run demo`. They keep what they hold beside the application's data, and end with
// their starter, who hears of the settings that lead to them.
import { spawnSync } from 'node:child_process'
import { once } from 'node:events'
import { DEMO_ACCOUNT, startServices } from 'velquarin-services'
import { isInstanceRunning } from '../platform/webview/src/instance-lock.ts'
import { defaultDesktopUserDataDirectory } from '../src/launch/app-identity.ts'

/** The same as long as it is free: the application knows by the address whose sign-in it keeps. */
const PORT = 43180

const { username, password, phone } = DEMO_ACCOUNT
const userData = defaultDesktopUserDataDirectory()
const tell = (line) => console.log(`\x1b[1m[services]\x1b[0m ${line}`)

if (isInstanceRunning(userData)) {
  // With its services it is the demo, whose window comes back.
  if (await fetch(`http://127.0.0.1:${PORT}/`).catch(() => undefined)) {
    process.send({})
    await once(process, 'disconnect')
    process.exit()
  }
  console.error('Velquarin is running already, and finds the services only when it starts. End it, then try again.')
  process.exit(1)
}
const services = await startServices({ folder: `${userData}-services`, port: PORT, tell })
const { url, accounts } = services
const { data: trusted } = await (await fetch(`${url}/git-trust`)).json()

// A terminal interrupts the application too, which still needs them until it has ended.
process.on('SIGINT', () => undefined)
process.once('disconnect', () => services.close())
tell(`Sign in as ${username} with the password ${password}. What is sent to a phone, as to ${phone}, appears here.`)
tell(`For the sites in the cloud, ${username} is the account on AtomGit, too.`)
// Older ones answer within a transaction only when it is over.
const [, major, minor] = /(\d+)\.(\d+)/.exec(spawnSync('git', ['--version'], { encoding: 'utf8' }).stdout) ?? []
if (!(Number(major) > 2 || Number(minor) >= 34))
  tell('To get a site into the cloud, install Git 2.34 or newer, then start the demo again.')
const [{ id, name }] = accounts.organisations.of(accounts.byPhone(phone).id)
tell(`Whoever registers may join ${name} with the invitation code ${accounts.organisations.get(id).inviteCode}.`)
process.send({
  VELQUARIN_BASE_URL: url,
  VELQUARIN_WECHAT_URL: url,
  GIT_SSL_CAINFO: trusted.caFile,
  npm_config_registry: `${url}/registry/`,
  pnpm_config_registry: `${url}/registry/`,
})
