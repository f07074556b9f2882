import path from 'node:path'
import { isWithin } from '@kestrove-ai/kvr-fs'
import { resolveKvrHome } from '@kestrove-ai/kvr-home-paths'
import type {} from '@kestrove-ai/kvr-tools'
import type { Context } from '@kestrove-ai/ravlin'
import { app } from 'desktop-webview'
import { z } from 'zod'
import { KeptFile } from '../common/kept-file.ts'
import { realpathSoon } from '../common/late-looks.ts'
import { packageRoot } from '../common/package-paths.ts'
import { dependenciesOf } from '../profiles/packages/installed-packages.ts'
import { listDesktopProfiles } from '../profiles/profile-manager.ts'

const Folders = z.array(z.string())

/**
 * What the application loads at its next start runs without anybody being asked. So the user is asked before an agent
 * changes it: once for each folder, as nobody could judge every change.
 */
export function askForOwnPrograms(ctx: Context): void {
  const answers = new KeptFile(path.join(resolveKvrHome(), 'programmed-folders.json'), Folders, [])
  ctx.on(
    'files/change',
    async (target, next) => {
      const folder = await loadedFolderOf(target)
      if (folder === undefined || (await answers.read()).includes(folder)) return next()
      const displayReason = {
        en: `Let agents change what this application itself runs? From its next start on, that can read your files, use the network and act without asking. You are asked once for this folder: ${folder}`,
        zh: `允许 AI 修改本应用自身运行的程序吗？从下次启动起，它可以读取你的文件、使用网络，并且不经询问就能操作。每个文件夹只询问一次：${folder}`,
      }
      const keep = () => answers.change((folders) => [...new Set([...folders, folder])])
      return { permission: { displayReason, detail: folder, isForGood: true }, keep }
    },
    // Before all who ask for less: packages can be those of a site too.
    { global: true, prepend: true },
  )
}

/** The folder from which the application would load this file, if there is one. */
async function loadedFolderOf(file: string): Promise<string | undefined> {
  const programs = await ownPrograms()
  const around = programs.find((program) => isWithin(program, file))
  if (around !== undefined) return around
  // What a program doesn't bring along is looked for in every folder above it.
  const packages = /^.*?[\\/]node_modules(?=[\\/])/i.exec(file)?.[0]
  const isShared = packages !== undefined && programs.some((program) => isWithin(path.dirname(packages), program))
  return isShared ? packages : undefined
}

/** The application itself, and what its profiles bring along: the next start may be that of any of them. */
async function ownPrograms(): Promise<string[]> {
  const profiles = listDesktopProfiles(resolveKvrHome())
    .filter(({ exists, problem }) => exists && problem === undefined)
    .map(({ dir }) => dir)
  // Plugins can be links to where their user works on them. All others lie in the profile.
  const linked = profiles.flatMap((dir) =>
    Object.entries(dependenciesOf(dir))
      .filter(([, source]) => String(source).startsWith('link:'))
      .map(([name]) => path.join(dir, 'node_modules', name)),
  )
  const programs: string[] = []
  for (const folder of [app.isPackaged ? path.dirname(app.resourcesPath) : packageRoot, ...profiles, ...linked])
    programs.push((await realpathSoon(folder)) ?? folder)
  return programs
}
