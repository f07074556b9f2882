// What a person feels of a start is when he can type. Measured on a display of its own, with a home that is new
// each time, from the start of the process to the first pressed letter that is found in the message. Only the compiled
// code is kept, as it is after every first start.
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { pathToFileURL } from 'node:url'

/** Answers the milliseconds of each start, and what `showEmptyPage` needs on the same display. */
export async function measureFirstKey(runs, showEmptyPage) {
  const screen = spawn('Xvfb', ['-displayfd', '1'], { stdio: ['ignore', 'pipe', 'ignore'] })
  const before = process.env.DISPLAY
  const cache = mkdtempSync(path.join(tmpdir(), 'velquarin-first-key-code-'))
  try {
    const [number] = await once(screen.stdout, 'data')
    process.env.DISPLAY = `:${String(number).trim()}`
    for (let start = 0; start < 2; start += 1) await startAndType(cache)
    const typed = []
    const empty = []
    for (let run = 0; run < runs; run += 1) {
      empty.push(await showEmptyPage(`display-${run}`))
      typed.push(await startAndType(cache))
    }
    return { typed, empty }
  } finally {
    if (before === undefined) delete process.env.DISPLAY
    else process.env.DISPLAY = before
    screen.kill()
    rmSync(cache, { recursive: true, force: true, maxRetries: 3 })
  }
}

async function startAndType(cache) {
  const home = mkdtempSync(path.join(tmpdir(), 'velquarin-first-key-'))
  const env = {
    ...process.env,
    HOME: home,
    XDG_CONFIG_HOME: path.join(home, 'config'),
    XDG_CACHE_HOME: cache,
    KVR_HOME: path.join(home, 'kvr'),
  }
  // Not as a plugin: a start with added ones guards itself against them, which takes its time.
  const probe = pathToFileURL('tests/window-probe.mjs').href
  const began = Date.now()
  const child = spawn(process.execPath, ['--import', probe, 'lib/main.js'], {
    env,
    stdio: ['ignore', 'ignore', 'pipe', 'ipc'],
  })
  try {
    // The probe needs what the application has loaded by then.
    await new Promise((resolve) => {
      child.stderr.on('data', (text) => String(text).includes('startup composition') && resolve())
    })
    child.send({ id: 1, source: String(pressLetters), args: [] })
    const [{ value, error }] = await once(child, 'message')
    if (error) throw new Error(error)
    return Math.round(value - began)
  } finally {
    child.kill()
    await once(child, 'exit')
    rmSync(home, { recursive: true, force: true, maxRetries: 3 })
  }
}

/**
 * Presses one letter after the other, from when there is a window to be seen. Answers when the first was pressed that
 * has arrived, in epoch milliseconds.
 */
async function pressLetters({ page, windows }) {
  while (!page() || !windows().some(({ visible }) => visible)) await new Promise((resolve) => setTimeout(resolve, 1))
  const { debugger: input } = page()
  if (!input.attached) await input.attach()
  const first = '一'.codePointAt(0)
  const times = []
  let text = ''
  while (!text) {
    const letter = String.fromCodePoint(first + times.push(Date.now()) - 1)
    await input.send('Input.dispatchKeyEvent', { type: 'keyDown', key: letter, text: letter })
    text = await page().runScript(`document.querySelector('[data-composer-card] textarea')?.value`)
  }
  return times[text.codePointAt(0) - first]
}
