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
const services = await startServices({ tell: accept })
const { url, accounts } = services
process.env.VELQUARIN_BASE_URL = url
const { data: trusted } = await (await fetch(`${url}/git-trust`)).json()
const account = accounts.byUsername(DEMO_ACCOUNT.username)
const tenantId = accounts.organisations.of(account.id)[0].id
const identity = { token: accounts.signIn(account, tenantId).token, tenantId }
const login = await siteGitCredential({ protocol: 'https', host: trusted.host }, identity)
// With the services go their folders, half a megabyte for each run.
const leave = () => services.close().finally(() => process.exit())
const end = http.createServer(leave).listen(0, '127.0.0.1', () => {
  const facts = { url, identity, login, caFile: trusted.caFile, end: `http://127.0.0.1:${end.address().port}/end` }
  fs.writeFileSync(`${file}.new`, JSON.stringify(facts))
  fs.renameSync(`${file}.new`, file)
})
setTimeout(leave, 120_000)
