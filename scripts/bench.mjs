// Starts the application from cold several times and compares it with the same Chromium showing an
// empty page: npm run bench [-- runs]
import { spawn } from 'node:child_process'
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import { pathToFileURL } from 'node:url'
import { measureConversations, writeConversations } from './bench-conversations.mjs'
import { measureDocument } from './bench-documents.mjs'
import { measureFirstKey } from './bench-first-key.mjs'
import {
  measureAnswer,
  measureOpened,
  measureSearch,
  startModel,
  writeFiles,
  writeLongConversations,
} from './bench-host.mjs'
import { measureNewConversation } from './bench-runs.mjs'
import { measureMergeState, measureSave, measureSiteList, writeSites } from './bench-sites.mjs'
import { measureTaskChange } from './bench-tasks.mjs'

const SESSION_MS = 3000

const runs = Number(process.argv[2] ?? 7)
const folder = mkdtempSync(path.join(tmpdir(), 'velquarin-bench-'))
/**
 * Shared by all starts of the application and changed on the way: what a later step adds, such as
 * the address of the model, stays for every start after it.
 */
const environment = {
  ...process.env,
  XDG_CONFIG_HOME: path.join(folder, 'config'),
  XDG_CACHE_HOME: path.join(folder, 'cache'),
  KVR_HOME: path.join(folder, 'home'),
}

try {
  // The first start makes the profile, and the second one keeps the compiled scripts of a page that was used for a
  // moment. What is measured is every start after them.
  for (let session = 0; session < 2; session += 1) await startApplication({ stay: SESSION_MS })
  const starts = []
  const empty = []
  // The two take turns, so that a computer that becomes slower or faster meanwhile affects both
  // sides of the ratio.
  for (let run = 0; run < runs; run += 1) {
    empty.push(await showEmptyPage(run))
    starts.push(await startApplication())
  }
  const healthy = median(starts.map(({ ms }) => ms))
  const page = median(empty)
  console.log(`healthy start      ${healthy} ms (median of ${runs})`)
  console.log(`empty page         ${page} ms`)
  console.log(`ratio              ${(healthy / page).toFixed(2)}`)
  const { typed, empty: shown } = await measureFirstKey(runs, showEmptyPage)
  const ratio = (median(typed) / median(shown)).toFixed(2)
  console.log(`can type           ${median(typed)} ms, ${ratio} times the empty page (new home, on a display)`)
  console.log(`main process       ${median(starts.map(({ memory }) => memory))} MiB`)
  const { calm, busy } = await startApplication({ work: measurePauses })
  console.log(`longest pause      ${calm.main} ms, of the page ${calm.page} ms (in 3 s)`)
  console.log(
    `while recording    ${busy.main} ms, of the page ${busy.page} ms (1000 log lines and 1000 records a second)`,
  )
  const created = []
  // The order matters, because both counts fill the same home: the small list is measured before
  // the large one replaces it. Each count needs two starts, one for the page and one for the host.
  for (const count of [10, 10_000]) {
    writeConversations(environment.KVR_HOME, count)
    const { drawn, filtered, changed } = await startApplication({ work: measureConversations })
    const name = `list of ${count}`.padEnd(18)
    console.log(`${name} ${drawn} ms to draw, ${filtered} ms to filter, ${changed} ms to follow a change`)
    created.push(await startApplication({ work: measureNewConversation }))
  }
  const [few, many] = created
  const times = (what) => (many[what] / few[what]).toFixed(1)
  console.log(`new conversation   ${few.cpu} ms of the processor, ${few.still} ms without an answer of the host`)
  console.log(`  beside 10000     ${times('cpu')} and ${times('still')} times that`)
  const task = await startApplication({ work: measureTaskChange })
  console.log(`change of a task   ${task.few} ms beside 10 others, ${task.many} ms beside 1000`)
  // The model has to listen before the application starts, since its port is chosen by the system
  // and reaches the application only through the environment.
  const model = await startModel(2e6)
  // `measureSearch` reads this variable inside the application. The folder itself is filled only
  // after the answer has been measured.
  environment.BENCH_FILES = path.join(folder, 'files')
  Object.assign(environment, model.environment)
  console.log(`answer of 2 MB     ${await startApplication({ work: measureAnswer })} MB sent to the page`)
  model.stop()
  writeFiles(environment.BENCH_FILES, 30_000)
  console.log(`30000 files        ${await startApplication({ work: measureSearch })} ms to search`)
  writeLongConversations(environment.KVR_HOME, 500)
  console.log(`500 conversations  ${await startApplication({ work: measureOpened })} MiB in use after each was open`)
  const lists = []
  for (const count of [10, 50]) {
    // The file with the sites is written anew each time, so the second start sees 50 sites and not
    // 60.
    Object.assign(environment, await writeSites(environment.KVR_HOME, count))
    lists.push(await startApplication({ work: measureSiteList }))
  }
  console.log(`list of 50 sites   ${lists[1]} processes of Git to see what has changed; ${lists[0]} with 10`)
  const document = await measureDocument(1000)
  console.log(`PDF of 1000 pages  ${document.ms} ms to read, ${document.memory} MiB in a process of its own`)
  const saved = { few: await measureSave(100), many: await measureSave(10_000) }
  const { all, one, processes, git } = saved.many
  console.log(`site of 10000      ${all} ms to save, ${(all / git).toFixed(1)} times Git itself`)
  console.log(`  the next change  ${one} ms, ${(one / saved.few.one).toFixed(1)} times that of a site of 100`)
  console.log(`                   ${processes} processes of Git`)
  const looks = await measureMergeState(
    { files: 100, photo: 1e6 },
    { files: 10_000, photo: 1e6 },
    { files: 100, photo: 1e8 },
  )
  // In the order of the amounts above. The time of a plain `git status` is taken off, so that the
  // ratios below compare only what the application adds to it.
  const [little, manyFiles, largePhoto] = looks.map((look) => look.state - look.git)
  console.log(`look before merge  ${little} ms more than Git itself, with 100 new files and a photo of 1 MB`)
  console.log(`  with 10000       ${(manyFiles / little).toFixed(1)} times that`)
  console.log(`  with 100 MB      ${(largePhoto / little).toFixed(1)} times that`)
} finally {
  rmSync(folder, { recursive: true, force: true, maxRetries: 3 })
}

/** Starts the main module itself, as a packaged application does. Answers what `work` finds inside, if it is given. */
async function startApplication({ work, stay = 0 } = {}) {
  if (work) {
    // The probe is a plugin that the home names, and it receives the work. The file stays there,
    // so starts without work are measured before the first one with it. The home must exist by
    // then, as nothing here creates it.
    const probe = { id: 'probe', name: pathToFileURL('tests/window-probe.mjs').href }
    writeFileSync(path.join(environment.KVR_HOME, 'ravlin.patch.yml'), JSON.stringify([{ insert: [probe] }]))
  }
  const began = performance.now()
  // `child.send` in `workInside` needs the fourth channel; a plain start goes without it.
  const stdio = ['ignore', 'ignore', 'pipe', ...(work ? ['ipc'] : [])]
  const child = spawn(process.execPath, ['lib/main.js'], { env: environment, stdio })
  // The line may arrive in several pieces, so the search covers everything received so far. The
  // listener stays on afterwards, which keeps the pipe from filling up and stalling the
  // application.
  let text = ''
  const memory = await new Promise((resolve, reject) => {
    child.stderr.on('data', (data) => {
      text += data
      const found = /healthy start \((\d+) MiB\)/.exec(text)
      if (found) resolve(Number(found[1]))
    })
    // An end before the reported start fails the run with all that was printed. After the start
    // has been reported, this rejection has no effect.
    child.once('exit', (code) => reject(new Error(`the application ended with ${code}:\n${text}`)))
  })
  const ms = Math.round(performance.now() - began)
  try {
    await sleep(stay)
    return work ? await workInside(child, work) : { ms, memory }
  } finally {
    child.removeAllListeners('exit')
    child.kill('SIGTERM')
    // The next start uses the same profile and home, so this process must be gone before anybody
    // continues.
    await new Promise((resolve) => child.once('exit', resolve))
  }
}

/**
 * Sends the source of `work` to the process and waits for its answer. A function sent this way
 * loses the scope of its module: it can use only its arguments and globals, which is why the
 * measuring functions get built-in modules from `process` and define their helpers inside.
 */
async function workInside(child, work) {
  child.send({ id: 1, source: String(work), args: [] })
  return await new Promise((resolve, reject) => {
    child.on('message', ({ id, value, error }) => {
      if (id === 1) error ? reject(new Error(error)) : resolve(value)
    })
  })
}

/** For how long the window would not have reacted, at worst. Runs inside the application. */
async function measurePauses({ ctx, page }) {
  const { monitorEventLoopDelay } = process.getBuiltinModule('node:perf_hooks')
  const record = (...values) => ctx.get('desktopRuntime').recordInteraction(...values)
  const longestPauses = async (work) => {
    // The histogram counts in nanoseconds, hence the division by 1e6 below.
    const delay = monitorEventLoopDelay({ resolution: 1 })
    delay.enable()
    const timer = setInterval(work, 10)
    // Every frame changes something, so that the page is looked at in every frame.
    const slowestFrame = await page().runScript(`new Promise((resolve) => {
      const ends = performance.now() + 3000
      let last = performance.now()
      let longest = 0
      const draw = () => {
        const now = performance.now()
        longest = Math.max(longest, now - last)
        last = now
        document.body.style.setProperty('--bench', now)
        if (now < ends) requestAnimationFrame(draw)
        else resolve(longest)
      }
      requestAnimationFrame(draw)
    })`)
    clearInterval(timer)
    delay.disable()
    return { main: Math.round(delay.max / 1e6), page: Math.round(slowestFrame) }
  }
  // The start has left some work behind.
  await new Promise((resolve) => setTimeout(resolve, 2000))
  // The timer runs here too, with nothing to do, so that the two results differ only by the
  // recording.
  const calm = await longestPauses(() => {})
  const busy = await longestPauses(() => {
    // Ten lines and ten records every 10 ms make the thousand of each per second that the report
    // mentions.
    for (let index = 0; index < 10; index += 1) {
      ctx.logger.error(`line ${index} of a plugin that has much to tell`)
      record('window-focus', { index })
    }
  })
  return { calm, busy }
}

/**
 * Drives Chromium through its debugging pipe and answers the milliseconds from before the process
 * starts until the page has painted. `run` names the profile folder and must differ between calls,
 * or a start would find the profile of an earlier one.
 */
async function showEmptyPage(run) {
  const began = performance.now()
  // Only Linux can be without a display; there the browser runs headless. As root, Chromium
  // refuses to start with its sandbox, so the last switch turns it off for that user.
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
  // With the debugging pipe, Chromium reads commands from descriptor 3 and writes answers to
  // descriptor 4.
  const child = spawn(process.env.KVR_CHROMIUM, args, { stdio: ['ignore', 'ignore', 'ignore', 'pipe', 'pipe'] })
  const [, , , input, output] = child.stdio
  const waiting = new Map()
  let rest = ''
  output.on('data', (data) => {
    // Messages end with a NUL character, and a chunk can stop in the middle of one. The last piece
    // is therefore kept for the next chunk; it is empty if the chunk ended with a whole message.
    const messages = (rest + data).split('\0')
    rest = messages.pop()
    // Events carry no id, find nobody waiting and are passed over.
    for (const message of messages.map((text) => JSON.parse(text))) waiting.get(message.id)?.(message.result)
  })
  let id = 0
  // Without a `sessionId` the command goes to the browser itself, because JSON leaves out
  // undefined values.
  const send = (method, params = {}, sessionId = undefined) =>
    new Promise((resolve) => {
      id += 1
      waiting.set(id, resolve)
      input.write(`${JSON.stringify({ id, method, params, sessionId })}\0`)
    })
  let target
  // The window may not be there yet, so the question is repeated, each time after the previous
  // answer.
  while (!target) target = (await send('Target.getTargets')).targetInfos.find(({ type }) => type === 'page')
  const { sessionId } = await send('Target.attachToTarget', { targetId: target.targetId, flatten: true })
  // `buffered` also reports a paint that happened before the observer was there; without it a page
  // painted early would be waited for in vain.
  const painted = 'new PerformanceObserver(resolve).observe({ type: "paint", buffered: true })'
  const expression = `new Promise((resolve) => ${painted}).then(() => true)`
  await send('Runtime.evaluate', { expression, awaitPromise: true }, sessionId)
  const ms = Math.round(performance.now() - began)
  // The time is already taken, so closing does not count. The exit is awaited instead of an
  // answer, which the closing browser may not give.
  void send('Browser.close')
  await new Promise((resolve) => child.once('exit', resolve))
  return ms
}

/**
 * Sorts a copy and takes the upper of the two middle values for an even count: 9, 3, 7, 5 gives 7.
 * An empty list gives undefined.
 */
function median(values) {
  return values.toSorted((left, right) => left - right)[Math.floor(values.length / 2)]
}
