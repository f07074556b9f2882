// Starts the application from cold several times and compares it with the same Chromium showing an
// empty page: npm run bench [-- runs]
import { spawn } from 'node:child_process'
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import path from 'node:path'

const runs = Number(process.argv[2] ?? 7)
const folder = mkdtempSync(path.join(tmpdir(), 'velquarin-bench-'))
const environment = {
  ...process.env,
  XDG_CONFIG_HOME: path.join(folder, 'config'),
  KVR_HOME: path.join(folder, 'home'),
}

try {
  // The first start makes the profile; what is measured is every start after it.
  await startApplication()
  const starts = []
  const empty = []
  for (let run = 0; run < runs; run += 1) {
    empty.push(await showEmptyPage(run))
    starts.push(await startApplication())
  }
  const healthy = median(starts.map(({ ms }) => ms))
  const page = median(empty)
  console.log(`healthy start      ${healthy} ms (median of ${runs})`)
  console.log(`empty page         ${page} ms`)
  console.log(`ratio              ${(healthy / page).toFixed(2)}`)
  console.log(`main process       ${median(starts.map(({ memory }) => memory))} MiB`)
} finally {
  rmSync(folder, { recursive: true, force: true, maxRetries: 3 })
}

/** Starts the main module itself, as a packaged application does. */
async function startApplication() {
  const began = performance.now()
  const child = spawn(process.execPath, ['lib/main.js'], { env: environment, stdio: ['ignore', 'ignore', 'pipe'] })
  let text = ''
  const memory = await new Promise((resolve, reject) => {
    child.stderr.on('data', (data) => {
      text += data
      const found = /healthy start \((\d+) MiB\)/.exec(text)
      if (found) resolve(Number(found[1]))
    })
    child.once('exit', (code) => reject(new Error(`the application ended with ${code}:\n${text}`)))
  })
  const ms = Math.round(performance.now() - began)
  child.removeAllListeners('exit')
  child.kill('SIGTERM')
  await new Promise((resolve) => child.once('exit', resolve))
  return { ms, memory }
}

async function showEmptyPage(run) {
  const began = performance.now()
  const display = process.env.DISPLAY || process.env.WAYLAND_DISPLAY || process.platform !== 'linux'
  const args = [
    '--remote-debugging-pipe',
    '--no-first-run',
    '--no-default-browser-check',
    '--disable-background-networking',
    '--disable-component-update',
    '--disable-sync',
    '--app=data:text/html,<title>Empty</title>An empty page',
    `--user-data-dir=${path.join(folder, `empty-${run}`)}`,
    ...(display ? [] : ['--headless']),
    ...(process.getuid?.() === 0 ? ['--no-sandbox'] : []),
  ]
  const child = spawn(process.env.KVR_CHROMIUM, args, { stdio: ['ignore', 'ignore', 'ignore', 'pipe', 'pipe'] })
  const [, , , input, output] = child.stdio
  const waiting = new Map()
  let rest = ''
  output.on('data', (data) => {
    const messages = (rest + data).split('\0')
    rest = messages.pop()
    for (const message of messages.map((text) => JSON.parse(text))) waiting.get(message.id)?.(message.result)
  })
  let id = 0
  const send = (method, params = {}, sessionId = undefined) =>
    new Promise((resolve) => {
      id += 1
      waiting.set(id, resolve)
      input.write(`${JSON.stringify({ id, method, params, sessionId })}\0`)
    })
  let target
  while (!target) target = (await send('Target.getTargets')).targetInfos.find(({ type }) => type === 'page')
  const { sessionId } = await send('Target.attachToTarget', { targetId: target.targetId, flatten: true })
  const painted = 'new PerformanceObserver(resolve).observe({ type: "paint", buffered: true })'
  const expression = `new Promise((resolve) => ${painted}).then(() => true)`
  await send('Runtime.evaluate', { expression, awaitPromise: true }, sessionId)
  const ms = Math.round(performance.now() - began)
  void send('Browser.close')
  await new Promise((resolve) => child.once('exit', resolve))
  return ms
}

function median(values) {
  return values.toSorted((left, right) => left - right)[Math.floor(values.length / 2)]
}
