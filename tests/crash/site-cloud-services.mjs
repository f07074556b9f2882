// The maker's services for one run of a scenario, in a process that outlives the interrupted one: the cloud is another
// computer. Every invitation is accepted at once. Ends with a request to "/end", or by itself.
import fs from 'node:fs'
import http from 'node:http'
import { siteGitCredential } from 'kvr-plugin-velquarin-provider'
import { DEMO_ACCOUNT, startServices } from 'velquarin-services'

const [file] = process.argv.slice(2)
const accept = (line) => {
  const invitation = /To accept, open (\S+)$/.exec(line)?.[1]
  if (invitation) void fetch(invitation)
}
const { url, accounts } = await startServices({ tell: accept })
process.env.VELQUARIN_BASE_URL = url
const { data: trusted } = await (await fetch(`${url}/git-trust`)).json()
const account = accounts.byUsername(DEMO_ACCOUNT.username)
const tenantId = accounts.organisations.of(account.id)[0].id
const identity = { token: accounts.signIn(account, tenantId).token, tenantId }
const login = await siteGitCredential({ protocol: 'https', host: trusted.host }, identity)
const end = http
  .createServer(() => process.exit())
  .listen(0, '127.0.0.1', () => {
    const facts = { url, identity, login, caFile: trusted.caFile, end: `http://127.0.0.1:${end.address().port}/end` }
    fs.writeFileSync(`${file}.new`, JSON.stringify(facts))
    fs.renameSync(`${file}.new`, file)
  })
setTimeout(() => process.exit(), 120_000)
