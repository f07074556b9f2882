import { appendFileSync, chmodSync, cpSync, readFileSync, truncateSync, writeFileSync } from 'node:fs'
import path from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { scriptedEndpoint } from '../platform/host/kvr-llm/src/scripted-endpoint.ts'
import { type Desktop, machine } from './desktop.ts'

const samples = path.join(import.meta.dirname, '..', 'src', 'documents', 'test-documents')

const ask = <Value>(desktop: Desktop, script: string) =>
  desktop.run(({ page }, source) => page()?.runScript<Value>(source), script) as Promise<Value | undefined>

test('an agent reads papers, looks at their pages and hands over a file, which opens with a click', async () => {
  const endpoint = await scriptedEndpoint()
  onTestFinished(() => void endpoint.close())
  const user = machine(endpoint.environment)
  // Where its conversation works: the agent asks before it reads anything else.
  const papers = path.join(user.hostHome, 'workspaces', 'default')
  cpSync(samples, papers, { recursive: true })
  /** A program of the user's system, which writes down what it is called with. */
  const install = (name: string, script: string) => {
    writeFileSync(path.join(papers, name), `#!/bin/sh\nfor last; do :; done\n${script}\n`)
    chmodSync(path.join(papers, name), 0o755)
  }
  install('soffice', `cp "${papers}/form.pdf" "$(dirname "$last")/document.pdf"`)
  install('xdg-open', `echo "$last" > "${papers}/opened"`)
  const desktop = await user.start({ PATH: `${papers}:${process.env.PATH}` })
  await desktop.healthy()

  const read = (name: string, more = {}) => ({
    calls: [{ name: 'document_read', input: { file_path: `${papers}/${name}`, ...more } }],
  })
  endpoint.titles.push('Papers')
  endpoint.reply(
    read('figures.xlsx'),
    read('talk.pptx', { view: 'visual', start_page: 2 }),
    { calls: [{ name: 'produced_files', input: { paths: [`${papers}/report.pdf`] } }] },
    { text: ['Done.'] },
  )
  const isReady = `document.activeElement?.matches('[data-composer-card] textarea')`
  await vi.waitFor(async () => expect(await ask(desktop, isReady)).toBe(true))
  const enter = `new KeyboardEvent('keydown', { key: 'Enter', bubbles: true, cancelable: true })`
  await ask(desktop, `document.execCommand('insertText', false, 'Read my papers')`)
  await ask(desktop, `document.activeElement.dispatchEvent(${enter})`)
  await vi.waitFor(() => expect(endpoint.requests).toHaveLength(4))

  const { messages } = endpoint.requests.at(-1)!.body
  expect(messages[0].content).toContain('Use document_read for PDF and Office files.')
  expect(JSON.stringify(messages)).toContain('sheet Costs & more')
  const images = messages.flatMap(({ content }: { content: unknown }) =>
    Array.isArray(content) ? content.filter(({ type }) => type === 'image_url') : [],
  )
  expect(images).toHaveLength(2)
  const pictures = `[...document.querySelectorAll('img')].filter(({ alt, naturalWidth }) => /^talk.pptx — page [23].png$/.test(alt) && naturalWidth).length`
  await vi.waitFor(async () => expect(await ask(desktop, pictures)).toBe(2))

  const output = `[...document.querySelectorAll('button')].find(({ textContent }) => textContent === 'report.pdf')`
  await vi.waitFor(async () => expect(await ask(desktop, `!!${output}`)).toBe(true))
  await ask(desktop, `${output}.click()`)
  await vi.waitFor(() => expect(readFileSync(`${papers}/opened`, 'utf8')).toBe(`${papers}/report.pdf\n`))
})

test('the application stays small while it reads a document of 450 MiB', async () => {
  const { home, start } = machine()
  const file = path.join(home, 'large.pdf')
  const report = readFileSync(path.join(samples, 'report.pdf'))
  writeFileSync(file, report)
  truncateSync(file, 450 * 2 ** 20)
  // What stands at the end of a document says where its contents are listed.
  appendFileSync(file, report.subarray(report.lastIndexOf('startxref')))
  const desktop = await start()
  await desktop.healthy()
  const { text, grown } = await desktop.run(async ({ ctx }, file_path) => {
    ctx.on('approval/request', async () => 'allowed-once', { global: true })
    const memory = () => process.memoryUsage.rss() / 2 ** 20
    const before = memory()
    let most = before
    const timer = setInterval(() => {
      most = Math.max(most, memory())
    }, 10)
    const signal = AbortSignal.timeout(50_000)
    const { result } = await ctx.tools.execute({ callId: '1', name: 'document_read', input: { file_path }, signal })
    clearInterval(timer)
    return { text: JSON.stringify(result.content), grown: most - before }
  }, file)
  expect(text).toContain('The harbour handled 4,210 containers.')
  expect(grown).toBeLessThan(150)
})
