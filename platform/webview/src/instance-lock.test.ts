import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { chmodSync, mkdtempSync, rmSync, statSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { afterAll, expect, test } from 'vitest'
import { isInstanceRunning, lockInstance } from './instance-lock.ts'

const folder = mkdtempSync(path.join(tmpdir(), 'webview-lock-'))
afterAll(() => rmSync(folder, { recursive: true, force: true }))

const handOver = { arguments: [], workingDirectory: folder, data: undefined }

/** Another process that has the place until it dies. */
async function holder() {
  const module = new URL('./instance-lock.ts', import.meta.url).href
  const script = `
    const { lockInstance } = await import(${JSON.stringify(module)})
    globalThis.release = await lockInstance(process.argv[1], {}, () => undefined)
    setInterval(() => undefined, 1000)
    console.log('held')`
  const child = spawn(process.execPath, ['--input-type=module', '-e', script, folder], {
    stdio: ['ignore', 'pipe', 'inherit'],
  })
  await once(child.stdout, 'data')
  return child
}

test('an instance that stands still is named after a while, and its place is free as soon as it has been killed', async () => {
  chmodSync(folder, 0o755)
  // What a damaged disk has left there locks nobody out.
  writeFileSync(path.join(folder, 'instance.lock'), 'garbage '.repeat(100))
  const child = await holder()
  // Another user of the machine could hold a lock that they can read.
  if (process.platform !== 'win32') expect(statSync(folder).mode & 0o777).toBe(0o700)
  expect(await lockInstance(folder, handOver, () => undefined)).toBeUndefined()
  expect(isInstanceRunning(folder)).toBe(true)
  // Windows stops no process.
  if (process.platform !== 'win32') {
    child.kill('SIGSTOP')
    await expect(lockInstance(folder, handOver, () => undefined, 200)).rejects.toThrow(
      `The application is running already, but does not answer. Please end it, then start again. It holds ${path.join(folder, 'instance.lock')}`,
    )
  }
  child.kill('SIGKILL')
  await once(child, 'exit')
  expect(isInstanceRunning(folder)).toBe(false)

  // However many start at once, one gets the place and hears of all others.
  const heard: unknown[] = []
  const starts = Array.from({ length: 8 }, (_, data) =>
    lockInstance(folder, { ...handOver, data }, (second) => heard.push(second.data)),
  )
  const releases = (await Promise.all(starts)).filter((release) => release !== undefined)
  expect([releases.length, heard.length]).toEqual([1, 7])
  releases[0]!()
  releases[0]!()
})
