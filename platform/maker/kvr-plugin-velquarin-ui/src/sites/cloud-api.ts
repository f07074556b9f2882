import {
  VELQUARIN_SERVER_FEE_ROUTE,
  VELQUARIN_SITE_CLOUD_SETUP_ROUTE,
  VELQUARIN_SITE_GIT_ROUTE,
} from 'kvr-plugin-velquarin-provider/contracts'
import { askHost } from '../pages/ask-host.ts'
import { accepted, type CloudAnswer } from './sites-api.ts'

/** How far a project is on its way into the cloud. */
export interface CloudSetup {
  phase: 'local' | 'creating' | 'repository' | 'uploading' | 'saved'
  name?: string
  repository?: { id: string }
  username?: string
  authorized: boolean
  service?: { active: boolean }
  /** Why the last upload has failed. */
  error?: string
  /** A commit that has come since, which the user may accept. */
  foreignCommit?: string
}

/** How far the user is on the way to a copy of a cloud site. */
export interface CloudAccess {
  joined: boolean
  accessVersion?: string
  username?: string
  verifiedUntil?: number
  downloadUntil?: number
  /** A copy is on its way already, be it since before this page was loaded. */
  downloading?: boolean
  parentDir?: string
}

export interface ServerFees {
  active: boolean
  balance: number
  monthlyPrice: number
}

export async function askCloudSetup(wish: { action: string; root: string; [more: string]: unknown }) {
  return (await ask<{ state: CloudSetup }>(VELQUARIN_SITE_CLOUD_SETUP_ROUTE, wish)).state
}

export async function askCloudAccess(wish: { action: string; siteId: string; [more: string]: unknown }) {
  return await ask<CloudAccess>(VELQUARIN_SITE_GIT_ROUTE, wish)
}

/** `result` only once the copy is there. */
export async function askDownload(
  siteId: string,
  accessVersion?: string,
): Promise<{ running: boolean; result?: object }> {
  return await ask(VELQUARIN_SITE_GIT_ROUTE, { action: 'download-status', siteId, accessVersion })
}

export async function readServerFees(): Promise<ServerFees> {
  return (await ask<{ state: ServerFees }>(VELQUARIN_SERVER_FEE_ROUTE, { action: 'status' })).state
}

export async function buyServerTime(months: number, amount: number): Promise<void> {
  await ask(VELQUARIN_SERVER_FEE_ROUTE, { action: 'purchase', months, amount })
}

/** `codeUrl` is where the user pays. */
export async function orderCredits(amount: number, channel: 'WECHAT' | 'ALIPAY') {
  const wish = { action: 'recharge', amount, channel }
  return await ask<{ orderId: string; codeUrl: string }>(VELQUARIN_SERVER_FEE_ROUTE, wish)
}

export async function isPaid(orderId: string): Promise<boolean> {
  const wish = { action: 'poll', orderId }
  const { payment } = await ask<{ payment: { status: string } }>(VELQUARIN_SERVER_FEE_ROUTE, wish)
  return payment.status === 'PAID'
}

async function ask<Answer extends object>(route: string, body: object): Promise<Answer> {
  return accepted(await askHost<CloudAnswer<Answer>>(route, { body }))
}
