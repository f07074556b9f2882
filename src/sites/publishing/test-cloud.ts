import path from 'node:path'
import { VelquarinServerFeeClient, VelquarinSiteGitClient } from 'kvr-plugin-velquarin-provider'
import { messageOf } from '../../common/message-of.ts'
import { hostWithPage, said } from '../../common/test-page.ts'
import { lendLogin, testCloudSite, testGitRuntime } from '../git/test-git.ts'
import { testSites } from '../projects/test-copies.ts'
import type { SiteGitParts } from './call.ts'
import { handleVelquarinSiteGitRequest } from './route.ts'

/** Somebody's sites beside those that the organisation has in the cloud, and the route to these as the page finds it. */
export async function testCloudPage() {
  const runtime = await testGitRuntime()
  const cloud = await testCloudSite()
  lendLogin(runtime, cloud.login)
  const sites = testSites(runtime, [cloud.site])
  // As in the application, each question belongs to the sign-in that it is asked for.
  const client = new VelquarinSiteGitClient({
    identity: () => cloud.identity,
    operation: () => sites.ownership.currentOperation(),
  })
  const reported: string[] = []
  const builds: string[] = []
  const parts: SiteGitParts = {
    client,
    sites: sites.service,
    ownership: sites.ownership,
    gitRuntime: () => runtime,
    sitesDir: path.join(sites.home, 'sites'),
    pickDirectory: async () => null,
    onBuildSubmitted: (siteId, target) => void builds.push(`${siteId} ${target}`),
  }
  const request = await hostWithPage({
    '/git': (...asked) => handleVelquarinSiteGitRequest(...asked, parts, (cause) => reported.push(messageOf(cause))),
  })
  /** For the one site that the cloud has. */
  const ask = async (action: string, more = {}): Promise<Record<string, any>> => {
    const [status, answer] = await said(request('/git', 'POST', { action, siteId: cloud.site.siteId, ...more }))
    return status === 200 ? (answer as object) : { status, answer }
  }
  return { ...sites, ...cloud, cloud: client, runtime, reported, builds, parts, request, ask }
}

/** Server time, bought as a person buys it. */
export function feesOf({ identity }: Awaited<ReturnType<typeof testCloudSite>>) {
  const fees = new VelquarinServerFeeClient({ identity: () => identity })
  const pay = async (amount: number) => {
    const { codeUrl } = await fees.createRecharge(amount, 'ALIPAY')
    await fetch(codeUrl, { method: 'POST' })
  }
  const buy = async () => {
    const { monthlyPrice } = await fees.status()
    await pay(monthlyPrice)
    await fees.purchase(1, monthlyPrice)
  }
  return { fees, buy }
}
