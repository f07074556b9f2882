import type {} from '@kestrove-ai/kvr-approval'
import type {} from '@kestrove-ai/kvr-tools'
import type { Context } from '@kestrove-ai/ravlin'
import { z } from 'zod'
import { KeptFile } from '../../../common/kept-file.ts'
import type { LocalSite } from '../../site.ts'
import type { SiteRegistry } from '../registry.ts'
import { isInReach, isServerCode } from './server-code.ts'

/** The sites that agents may program, each with the time at which it was added: one that was removed asks anew. */
const Allowed = z.record(z.string(), z.string())

/**
 * What agents write into a site's program runs on this computer at once, while commands ask. So the user is asked too:
 * once for each site, as nobody could judge every change. The answers are kept in `file`.
 */
export function askForServerCode(ctx: Context, registry: SiteRegistry, file: string): void {
  const answers = new KeptFile(file, Allowed, {})
  const keep = ({ id }: LocalSite) =>
    answers.change(async (allowed) => {
      // Sites that have gone since are forgotten.
      const rows = (await registry.read()).filter((site) => site.id === id || allowed[site.id] === site.addedAt)
      return Object.fromEntries(rows.map((site) => [site.id, site.addedAt]))
    })
  ctx.on(
    'files/change',
    async (target, rewrite, next) => {
      const around = (await registry.read()).filter(({ root }) => isInReach(root, target))
      const allowed = around.length ? await answers.read() : {}
      const site = around.find(({ id, addedAt }) => allowed[id] !== addedAt)
      // What fails here fails again when the file is written, and says so then.
      const change = site && (await rewrite(target).catch(() => undefined))
      if (!change || !isServerCode(site.root, target, change)) return next()
      const { name, root: detail } = site
      const displayReason = {
        en: `Program the site “${name}”? What agents write there runs on this computer at once. It can read your files and use the network. You are asked once for this site: ${detail}`,
        zh: `允许 AI 为网站“${name}”编写程序吗？写入后会立即在这台电脑上运行，可以读取你的文件并使用网络。每个网站只询问一次：${detail}`,
      }
      return { permission: { displayReason, detail, isForGood: true }, keep: () => keep(site) }
    },
    { global: true },
  )
}
