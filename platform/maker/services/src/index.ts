import { accountRoutes } from './accounts/account-routes.ts'
import { accountSecurity } from './accounts/account-security.ts'
import { Accounts, DEMO_ACCOUNT, type DemoAccount } from './accounts/accounts.ts'
import { agreements } from './accounts/agreements.ts'
import { usage } from './accounts/usage.ts'
import { wechat } from './accounts/wechat.ts'
import { offerMarket } from './market.ts'
import { takeReports } from './reports.ts'
import { type Fault, ServiceServer } from './server.ts'
import { cloudSites } from './sites/cloud-sites-routes.ts'
import { workbench } from './sites/cloud-sites-workbench.ts'
import { fees } from './sites/fees.ts'
import { offerRegistry } from './sites/registry.ts'
import { siteHelp } from './sites/site-help.ts'
import { Store } from './store.ts'

export { Accounts, DEMO_ACCOUNT, type DemoAccount } from './accounts/accounts.ts'
export { type Fault, Refusal } from './server.ts'

export interface ServicesOptions {
  /** Where everything is kept; in memory without one. */
  folder?: string
  /** Any free one without it, or when it is taken. */
  port?: number
  /** Hears what a person would get by phone: codes, mostly. */
  tell?(line: string): void
  /** Who can sign in from the start. */
  demo?: DemoAccount
}

/** What every part of the services stands on. */
export interface ServicesBase {
  server: ServiceServer
  store: Store
  /** Says who calls, too: `accounts.authorize(call)`. */
  accounts: Accounts
  tell(line: string): void
  /** Ends with the services. */
  release(work: () => unknown): void
  /** The address of the services. Known once they listen. */
  url(): string
}

export interface Services {
  /** For `VELQUARIN_BASE_URL`. */
  url: string
  accounts: Accounts
  /** Every request whose path begins so meets the fault until the answer is called. */
  fail(path: string, fault: Fault): () => void
  close(): Promise<void>
}

/** The maker's services on this machine. They end with their starter. */
export async function startServices(options: ServicesOptions = {}): Promise<Services> {
  const server = new ServiceServer()
  const releases: (() => unknown)[] = []
  let url = ''
  const tell = options.tell ?? (() => undefined)
  const store = new Store(options.folder)
  const accounts = new Accounts(store, tell)
  await accounts.addDemo(options.demo ?? DEMO_ACCOUNT)
  const base: ServicesBase = {
    server,
    store,
    accounts,
    tell,
    release: (work) => releases.push(work),
    url: () => url,
  }
  for (const part of PARTS) await part(base)
  url = await server.listen(options.port)
  return {
    url,
    accounts,
    fail: (path, fault) => server.fail(path, fault),
    async close() {
      await server.close()
      for (const release of releases.reverse()) await release()
    },
  }
}

/** In the order in which they are set up. */
const PARTS: ((base: ServicesBase) => void | Promise<void>)[] = [
  accountRoutes,
  accountSecurity,
  wechat,
  usage,
  agreements,
  cloudSites,
  workbench,
  siteHelp,
  fees,
  offerMarket,
  takeReports,
  offerRegistry,
]
