/*
 * Checks the native page protocol in a webview and the address builder on its own. The first test
 * registers a folder for a partition and fetches addresses from inside a page, comparing status,
 * content type and body. The second applies Windows path rules on any system, since the path
 * module is passed in.
 */
import path from 'node:path'
import { createWindow } from 'desktop-webview'
import { expect, test } from 'vitest'
import { testFolder } from '../common/test-folder.ts'
import { startWebview } from '../common/test-webview.ts'
import { ensureNativeUiProtocol, nativeUiUrl } from './native-page.ts'

startWebview()

test('pages of a partition reach the files of its first folder and nothing else', async () => {
  const folder = testFolder({
    'pages/card/INDEX.HTML': '<title>Card</title>',
    'pages/100%.svg': '<svg/>',
    'pages-secret.html': 'secret',
    'other/index.html': 'other',
  })
  const root = path.join(folder, 'pages')
  ensureNativeUiProtocol(root, 'files')
  // This second folder for the same partition is ignored, as the 404 for /index.html below shows:
  // that file exists only in other.
  ensureNativeUiProtocol(path.join(folder, 'other'), 'files')

  const { page } = createWindow({ page: { partition: 'files' } })
  await page.load(nativeUiUrl(root, path.join(root, 'card', 'INDEX.HTML')))
  const get = (address: string) =>
    page.runScript(`fetch(${JSON.stringify(address)}).then(async (answer) =>
      [answer.status, answer.headers.get('content-type'), await answer.text()])`)
  // An encoded slash survives URL parsing, so these dots reach the handler; a plain ../ would
  // already be folded away by the parser.
  const cases: [address: string, ...answer: [number, string, string]][] = [
    ['/card/INDEX.HTML?state=1', 200, 'text/html; charset=utf-8', '<title>Card</title>'],
    ['/100%25.svg', 200, 'application/octet-stream', '<svg/>'],
    ['/index.html', 404, 'text/plain', 'Not found'],
    ['/card', 404, 'text/plain', 'Not found'],
    ['/100%.svg', 400, 'text/plain', 'Bad request'],
    ['/', 403, 'text/plain', 'Forbidden'],
    ['/..%2Fpages-secret.html', 403, 'text/plain', 'Forbidden'],
    ['/card%2F..%2F..%2Fother%2Findex.html', 403, 'text/plain', 'Forbidden'],
  ]
  for (const [address, ...answer] of cases) expect([address, await get(address)]).toEqual([address, answer])

  await page.load('kvr-native://elsewhere/card/INDEX.HTML')
  expect(await page.runScript('document.body.innerText')).toBe('Not found')
})

test('a document has an address only below its folder', () => {
  expect(nativeUiUrl('C:\\App\\ui', 'C:\\App\\ui\\card\\index.html', path.win32)).toBe(
    'kvr-native://ui/card/index.html',
  )
  // The folder ui-other shares the root's name as a prefix, D: is another drive, and .. resolves
  // to the root's parent.
  for (const document of ['C:\\App\\ui', 'C:\\App\\ui-other\\index.html', 'D:\\index.html', '..'])
    expect(() => nativeUiUrl('C:\\App\\ui', document, path.win32), document).toThrow(
      'kvr-plugin-desktop: native UI document is outside its asset root',
    )
})
