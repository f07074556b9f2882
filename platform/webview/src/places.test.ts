import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { choosePlace, userFolder } from './places.ts'

test("the user's folders are where their desktop has put them", () => {
  const home = mkdtempSync(path.join(tmpdir(), 'webview-places-'))
  onTestFinished(() => rmSync(home, { recursive: true }))
  for (const name of ['home', 'appData'] as const) choosePlace(name, home)
  writeFileSync(path.join(home, 'user-dirs.dirs'), 'XDG_DOCUMENTS_DIR="$HOME/文档"\nXDG_DOWNLOAD_DIR="/data/new"\n')
  const folders = (['Documents', 'Downloads', 'Desktop'] as const).map((name) => userFolder(name, 'any'))
  expect(folders).toEqual([path.join(home, '文档'), '/data/new', path.join(home, 'Desktop')])
})
