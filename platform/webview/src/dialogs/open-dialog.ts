/*
 * Shows a window in which the user browses folders and chooses files or folders. The page gets its
 * texts and starting place as state, then asks `serve` for the content of each folder or for a new
 * one. Problems go back to the page as text in its language, so a bad path doesn't end the dialog.
 * The folder shown last is saved once something is chosen, and the next dialog starts there.
 */
import { existsSync } from 'node:fs'
import { mkdir, readdir, readFile, stat, writeFile } from 'node:fs/promises'
import { homedir } from 'node:os'
import path from 'node:path'
import { app } from '../app.ts'
import type { OpenDialogOptions, Window } from '../contract.ts'
import { userFolder } from '../places.ts'
import { identity, startedBrowser } from '../runtime.ts'
import { allDrives } from '../windows/drives.ts'
import { folderName, writtenPath } from './folder-name.ts'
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
    shortcuts: 'Places',
    make: 'New folder',
    name: 'Name of the new folder',
    create: 'Create',
    missing: (path: string) => `There is no folder “${path}”.`,
    denied: (path: string) => `“${path}” can’t be opened.`,
    taken: (name: string) => `There is already something called “${name}”.`,
    notMade: (name: string) => `The folder “${name}” can’t be made here.`,
    places: { home: 'Home', Desktop: 'Desktop', Documents: 'Documents', Downloads: 'Downloads', root: 'Computer' },
  },
  zh: {
    title: '打开',
    open: '打开',
    cancel: '取消',
    up: '上级文件夹',
    path: '文件夹',
    empty: '此文件夹为空',
    shortcuts: '位置',
    make: '新建文件夹',
    name: '新文件夹的名称',
    create: '创建',
    missing: (path: string) => `没有“${path}”这个文件夹。`,
    denied: (path: string) => `无法打开“${path}”。`,
    taken: (name: string) => `已经有名为“${name}”的项目。`,
    notMade: (name: string) => `无法在此处创建文件夹“${name}”。`,
    places: { home: '主目录', Desktop: '桌面', Documents: '文档', Downloads: '下载', root: '计算机' },
  },
}

/** Lets the user choose files or folders. It begins where the last one was chosen. */
export async function showOpenDialog(
  { title, files, folders = false, multiple = false, folder }: OpenDialogOptions = {},
  parent?: Window,
): Promise<{ cancelled: boolean; paths: string[] }> {
  const { headless } = await startedBrowser()
  // Nobody could answer in a headless browser, so this counts as cancelled.
  if (headless) return { cancelled: true, paths: [] }
  const lang = app.language.startsWith('zh') ? 'zh' : 'en'
  const texts = TEXTS[lang]
  const home = homedir()
  const places = [
    { name: texts.places.home, path: home },
    ...(['Desktop', 'Documents', 'Downloads'] as const)
      .map((name) => ({ name: texts.places[name], path: userFolder(name, identity.name) }))
      // Who wants no such folder has the home in its place.
      .filter((place) => existsSync(place.path) && path.relative(home, place.path)),
    ...(process.platform === 'win32'
      ? (await allDrives()).map((drive) => ({ name: drive, path: drive }))
      : [{ name: texts.places.root, path: '/' }]),
  ]
  // The caller's folder goes before the saved one, and home serves when nothing was saved. Without
  // `files` or `folders` only files can be chosen; with `folders` alone, only folders.
  const state = {
    title: title ?? texts.title,
    lang,
    texts,
    places,
    start: folder ?? (await readFile(lastFolderFile(), 'utf8').catch(() => home)),
    files: files ?? !folders,
    folders,
    multiple,
  }
  // Follows the user from folder to folder, since the answer holds just the chosen paths.
  let shown: string | undefined
  const serve = async ({ pathname, searchParams }: URL) => {
    const place = searchParams.get('folder') || home
    if (pathname === '/make') return Response.json(await makeFolder(place, searchParams.get('name') ?? '', texts))
    const found = await list(place, texts)
    if ('folder' in found) shown = found.folder
    // Its whole path was typed.
    else if (found.file) shown = path.dirname(found.file)
    return Response.json(found)
  }
  const answer = await askInWindow({ title: state.title, html, state, width: 760, height: 520, serve }, parent)
  const paths: string[] = answer ? JSON.parse(answer) : []
  // Cancelling leaves the saved folder as it was. Failing to save it must not cost the user the
  // choice just made.
  if (paths.length && shown) await writeFile(lastFolderFile(), shown).catch(() => undefined)
  return { cancelled: !paths.length, paths }
}

function lastFolderFile(): string {
  return path.join(app.path('userData'), 'last-folder')
}

type Texts = (typeof TEXTS)['en']

async function makeFolder(place: string, written: string, texts: Texts) {
  const name = folderName(written)
  try {
    // A name is one folder here, wherever it seems to lead.
    if (!name || path.basename(name) !== name || name === '..') return { problem: texts.notMade(written) }
    const folder = path.join(place, name)
    // Without `recursive`, this fails when the name is taken, which is how `EEXIST` comes about
    // below.
    await mkdir(folder)
    return { folder }
  } catch (error) {
    const isTaken = (error as NodeJS.ErrnoException).code === 'EEXIST'
    return { problem: isTaken ? texts.taken(written) : texts.notMade(written) }
  }
}

/**
 * Answers in one of three shapes: the content of a folder, `file` for a path that leads to
 * something else, or `problem` with a text for the user.
 */
async function list(folder: string, texts: Texts) {
  const place = path.resolve(writtenPath(folder))
  try {
    if (!(await stat(place)).isDirectory()) return { file: place }
    return await contentOf(place)
  } catch (error) {
    // `ENOTDIR` means that a part of the path is a file, as in `notes.txt/a`, so there is no such
    // folder either.
    const isMissing = ['ENOENT', 'ENOTDIR'].includes((error as NodeJS.ErrnoException).code ?? '')
    return { problem: isMissing ? texts.missing(place) : texts.denied(place) }
  }
}

async function contentOf(place: string) {
  const entries = await Promise.all(
    (await readdir(place, { withFileTypes: true }))
      .filter(({ name }) => !name.startsWith('.'))
      .map(async (entry) => {
        const whole = path.join(place, entry.name)
        // An entry for a link doesn't say what it leads to, so its target is looked up. A broken
        // link gives nothing here and is listed as no folder.
        const linked = entry.isSymbolicLink() && (await stat(whole).catch(() => undefined))
        return { name: entry.name, path: whole, isFolder: (linked || entry).isDirectory() }
      }),
  )
  // Compares digits as numbers, so that `file 2` comes before `file 10`.
  const order = new Intl.Collator(undefined, { numeric: true })
  // Folders come first: for a folder against a file the difference is -1, and names decide only
  // when it is 0.
  entries.sort((one, other) => Number(other.isFolder) - Number(one.isFolder) || order.compare(one.name, other.name))
  // The root has no base name, so its path serves as the name, and its parent is the root itself.
  return { folder: place, name: path.basename(place) || place, parent: path.dirname(place), entries }
}
