/*
 * Checks a request of the editor against two shapes, has sitePublishDomain read or save, and
 * answers with JSON. When readSiteRequest yields no wish, the handler ends without a further
 * answer. Whatever sitePublishDomain throws becomes one general message.
 */
import type { IncomingMessage, ServerResponse } from 'node:http'
import { z } from 'zod'
import { isAbsoluteHostPath } from '../paths.ts'
import type { LocalSitesService } from '../projects/local-sites.ts'
import { answerSiteRequest, readSiteRequest } from '../requests.ts'
import { sitePublishDomain } from './domain.ts'

const root = z.string().refine((value) => isAbsoluteHostPath(value))

const SitePublishConfigWish = z.discriminatedUnion('action', [
  z.strictObject({ action: z.literal('read'), root }),
  z.strictObject({ action: z.literal('save'), root, domain: z.string(), version: z.string() }),
])

const RULES = { invalid: 'invalid configuration request', maxBytes: 8192, notJson: 'expected JSON' }

/** Where the editor reads and sets the domain that a site is published under. */
export async function handleSitePublishConfigRequest(
  request: IncomingMessage,
  response: ServerResponse,
  expectedOrigin: string,
  sites: Pick<LocalSitesService, 'withPublishAccess'>,
): Promise<void> {
  const wish = await readSiteRequest({ request, response, expectedOrigin }, SitePublishConfigWish, RULES)
  if (!wish) return
  try {
    // A wish to save carries domain and version itself, so it serves as the update; undefined
    // makes it a read.
    const found = await sitePublishDomain(sites, wish.root, wish.action === 'save' ? wish : undefined)
    answerSiteRequest(response, 200, { status: 'ready', ...found })
  } catch {
    const message = '无法读取或保存站点配置，请确认项目权限和 JSON 格式；文件有变动时请关闭后重新打开。'
    // Status 200 here too: success and failure differ in the body's status field.
    answerSiteRequest(response, 200, { status: 'failed', message })
  }
}
