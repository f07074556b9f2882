import { existsSync } from 'node:fs'
import { readdir, stat } from 'node:fs/promises'
import { homedir } from 'node:os'
import path from 'node:path'
import { app } from '../app.ts'
import type { OpenDialogOptions, Window } from '../contract.ts'
import { startedBrowser } from '../runtime.ts'
import html from './open-dialog.html?raw'
import { askInWindow } from './window.ts'

const TEXTS = {
  en: {
    title: 'Open',
    open: 'Open',
    cancel: 'Cancel',
    up: 'Enclosing folder',
    path: 'Folder',
    empty: 'This folder is empty',
    places: { home: 'Home', Desktop: 'Desktop', Documents: 'Documents', Downloads: 'Downloads', root: 'Computer' },
  },
  zh: {
    title: '打开',
    open: '打开',
    cancel: '取消',
    up: '上级文件夹',
    path: '文件夹',
    empty: '此文件夹为空',
    places: { home: '主目录', Desktop: '桌面', Documents: '文档', Downloads: '下载', root: '计算机' },
  },
}

/** Lets the user choose files or folders that exist. */
export async function showOpenDialog(
  { title, files, folders = false, multiple = false }: OpenDialogOptions = {},
  parent?: Window,
): Promise<{ cancelled: boolean; paths: string[] }> {
  const { headless } = await startedBrowser()
  if (headless) return { cancelled: true, paths: [] }
  const texts = TEXTS[app.locale.startsWith('zh') ? 'zh' : 'en']
  const home = homedir()
  const places = [
    { name: texts.places.home, path: home },
    ...(['Desktop', 'Documents', 'Downloads'] as const)
      .map((name) => ({ name: texts.places[name], path: path.join(home, name) }))
      .filter((place) => existsSync(place.path)),
    { name: texts.places.root, path: path.parse(home).root },
  ]
  const state = { title: title ?? texts.title, texts, places, files: files ?? !folders, folders, multiple }
  const serve = async (request: URL) => {
    const listed = await list(request.searchParams.get('folder') ?? home).catch(() => undefined)
    return listed ? Response.json(listed) : new Response('', { status: 404 })
  }
  const answer = await askInWindow({ title: state.title, html, state, width: 760, height: 520, serve }, parent)
  const paths: string[] = answer ? JSON.parse(answer) : []
  return { cancelled: !paths.length, paths }
}

async function list(folder: string) {
  const place = path.resolve(folder.replace(/^~(?=$|[\\/])/, homedir()))
  const entries = await Promise.all(
    (await readdir(place, { withFileTypes: true }))
      .filter(({ name }) => !name.startsWith('.'))
      .map(async (entry) => {
        const whole = path.join(place, entry.name)
        const linked = entry.isSymbolicLink() && (await stat(whole).catch(() => undefined))
        return { name: entry.name, path: whole, isFolder: (linked || entry).isDirectory() }
      }),
  )
  const order = new Intl.Collator(undefined, { numeric: true })
  entries.sort((one, other) => Number(other.isFolder) - Number(one.isFolder) || order.compare(one.name, other.name))
  return { folder: place, parent: path.dirname(place), entries }
}
