import { execFile } from 'node:child_process'
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { promisify } from 'node:util'
import { expect, onTestFinished, test } from 'vitest'
import { siteToolkit } from './toolkit.ts'

const run = promisify(execFile)

test('a site is made of the template with its settings, and builds the styles of its tokens', async () => {
  const site = mkdtempSync(path.join(tmpdir(), 'site-'))
  onTestFinished(() => rmSync(site, { recursive: true, force: true }))
  const read = (file: string) => readFileSync(path.join(site, file), 'utf8')
  const told: string[] = []
  await siteToolkit.withInstalled(
    async ({ scaffoldEntry, templateDigest }) => {
      expect(templateDigest).toMatch(/^[0-9a-f]{64}$/)
      const scaffold = (...more: string[]) => run(process.execPath, [scaffoldEntry, '--dest', site, ...more])
      await expect(scaffold('--colour', 'red')).rejects.toThrow("Unknown option '--colour'")
      await scaffold('--settings', JSON.stringify({ api_key: 'k', features: { cart: true } }))
      await expect(scaffold()).rejects.toThrow('The folder is not empty')
    },
    undefined,
    (text) => told.push(text),
  )
  expect(told).not.toEqual([])
  expect(JSON.parse(read('planning/site.config.json'))).toMatchObject({
    api_key: 'k',
    render_mode: 'static',
    features: { cart: true },
  })
  const { name, scripts, dependencies } = JSON.parse(read('package.json'))
  const lock = JSON.parse(read('package-lock.json'))
  expect(lock.packages['']).toMatchObject({ name, dependencies })
  // Each installation has a registry of its own.
  expect(read('package-lock.json')).not.toContain('"resolved"')

  writeFileSync(path.join(site, 'design/tokens.json'), '{ "color": { "brand": "#123456" } }')
  await run(process.execPath, scripts['build-tokens'].split(' ').slice(1), { cwd: site })
  expect(read('src/styles/tokens.css')).toContain('--site-color-brand: #123456;')
  expect(read('tailwind.config.cjs')).toContain('"brand": "var(--site-color-brand)"')
})

test('nothing begins for somebody who has left', async () => {
  const begin = siteToolkit.withInstalled(() => 'begun', AbortSignal.abort(new Error('left')))
  await expect(begin).rejects.toThrow('left')
})
