// `npm start`, `npm run demo`, `npm test`, `npm run bench` and `npm run pack` from any state of the clone: packages as
// the lock file says, a Chromium, a fresh build, then the work itself. What is up to date is skipped. This file runs
// before anything is installed, so it uses nothing but Node.
import { spawn } from 'node:child_process'
import { createHash } from 'node:crypto'
import { existsSync, mkdirSync, readdirSync, readFileSync, statSync, utimesSync, writeFileSync } from 'node:fs'
import path from 'node:path'
import { fileURLToPath } from 'node:url'
import { adviseOnFonts, provideChromium } from './chromium.mjs'
import { installPackages, programOf } from './packages.mjs'

const root = path.dirname(path.dirname(fileURLToPath(import.meta.url)))
const [task, ...rest] = process.argv.slice(2)
const node = programOf(root)

const owner = process.ppid
const OWNER_INTERVAL_MS = 500

// Node's own choice is a folder that other users can make first, and fill with code that then runs here.
process.env.NODE_COMPILE_CACHE ??= path.join(root, '.cache', 'compiled')

const tasks = {
  start: () => run(node, ['lib/bin.js', ...rest]),
  demo: async () => {
    const services = await startServices()
    await tasks.start()
    services.disconnect()
  },
  bench: () => run(node, ['scripts/bench.mjs', ...rest]),
  pack: () => run(node, ['scripts/pack.mjs', ...rest]),
  test: async () => {
    await run(node, ['node_modules/@biomejs/biome/bin/biome', 'check', '.'])
    await run(node, ['scripts/check-rooms.mjs'])
    await run(node, ['node_modules/typescript/bin/tsc', '--noEmit'])
    await run(node, ['node_modules/vitest/vitest.mjs', 'run', ...rest])
    if (process.platform === 'linux' && !existsSync('/usr/bin/Xvfb'))
      console.log(
        'The tests of real windows were left out. Install Xvfb to have them too (on Debian the package "xvfb").',
      )
  },
}
if (!tasks[task]) fail(`usage: node scripts/run.mjs ${Object.keys(tasks).join('|')}`)

const isStart = task === 'start' || task === 'demo'
const packages = part('node_modules', ['package-lock.json', 'package.json'])
const build = part('lib', sources())
const isNew = !packages.isCurrent || !build.isCurrent
if (isStart && isNew && (await isRunningFromHere())) {
  // It still needs its files. The second start finds the folder changed, and says that there is a newer version.
  utimesSync(path.join(root, 'lib'), new Date(), new Date())
} else {
  // Found first: it takes a moment, and the packages may take minutes.
  process.env.KVR_CHROMIUM = attempt(provideChromium)
  if (isNew) adviseOnFonts()
  const hasPackages = packages.isCurrent || (await renewPackages())
  if (hasPackages && !build.isCurrent) {
    await run(node, ['scripts/build.mjs'])
    build.markCurrent()
  }
}
await tasks[task]()

/** What fills a folder of the project, and whether it is there as these files want it. */
function part(folder, files) {
  const hash = createHash('sha256')
  for (const file of files) {
    const { mtimeMs, size } = statSync(path.join(root, file))
    hash.update(`${file}\0${size}\0${folder === 'lib' ? mtimeMs : readFileSync(path.join(root, file))}\0`)
  }
  const digest = hash.digest('hex')
  const stamp = path.join(root, folder, '.up-to-date')
  return {
    isCurrent: existsSync(stamp) && readFileSync(stamp, 'utf8') === digest,
    markCurrent() {
      mkdirSync(path.dirname(stamp), { recursive: true })
      writeFileSync(stamp, digest)
    },
  }
}

/** Answers whether there are packages to build with. Without them a start takes the version that was built before. */
async function renewPackages() {
  console.log('Installing packages …')
  try {
    await installPackages(root)
    packages.markCurrent()
    return true
  } catch (error) {
    if (!isStart || !existsSync(path.join(root, 'lib', 'main.js')) || !existsSync(node)) fail(error.message)
    console.error(`${error.message}\nThe version that was built before starts in place of this one.`)
    return false
  }
}

/** Whether the application runs, so that another start would only show its window. */
async function isRunningFromHere() {
  if (!existsSync(path.join(root, 'lib', 'main.js')) || !existsSync(node)) return false
  const child = spawn(node, ['scripts/is-running.mjs'], { cwd: root, stdio: 'ignore' })
  return await new Promise((resolve) => {
    child.once('error', () => resolve(false))
    child.once('exit', (code) => resolve(code === 0))
  })
}

function attempt(work) {
  try {
    return work()
  } catch (error) {
    return fail(error.message)
  }
}

function sources(dir = '', tops = ['src', 'client-packages', 'native-ui', 'platform', 'scripts']) {
  const entries = readdirSync(path.join(root, dir), { withFileTypes: true })
  return entries
    .filter(
      (entry) =>
        (dir || tops.includes(entry.name)) &&
        !['node_modules', 'lib'].includes(entry.name) &&
        !entry.name.includes('.test.'),
    )
    .flatMap((entry) => (entry.isDirectory() ? sources(path.join(dir, entry.name)) : [path.join(dir, entry.name)]))
    .sort()
}

/** The maker's services, which the application finds by the environment. They end with this process at the latest. */
async function startServices() {
  const services = spawn(node, ['scripts/services.mjs'], { cwd: root, stdio: ['ignore', 'inherit', 'inherit', 'ipc'] })
  const failed = (status) => process.exit(status || 1)
  services.once('exit', failed)
  const settings = await new Promise((resolve) => services.once('message', resolve))
  services.off('exit', failed)
  Object.assign(process.env, settings)
  return services
}

/** Goes on when the program has succeeded, and ends as it ended otherwise. */
async function run(command, args) {
  const shell = process.platform === 'win32' && command === 'npm'
  const child = spawn(command, args, { cwd: root, stdio: 'inherit', shell })
  // A terminal interrupts both. The user must not be back at the prompt before the program has ended.
  const interrupted = () => undefined
  const terminated = () => child.kill('SIGTERM')
  process.on('SIGINT', interrupted)
  process.on('SIGTERM', terminated)
  const ownerGone = whenOwnerGoes(terminated)
  const [status, signal] = await new Promise((resolve) => {
    child.once('error', (error) => fail(error.message))
    child.once('exit', (...end) => resolve(end))
  })
  process.off('SIGINT', interrupted)
  process.off('SIGTERM', terminated)
  clearInterval(ownerGone)
  const ended = signal ?? { 130: 'SIGINT', 143: 'SIGTERM' }[status]
  if (ended) process.kill(process.pid, ended)
  if (status !== 0) process.exit(status ?? 1)
}

/** Whoever ends npm ends the shell between it and this process, which passes nothing on. */
function whenOwnerGoes(work) {
  if (!process.env.npm_execpath) return
  const watch = setInterval(() => {
    if (process.ppid === owner) return
    // Once: a second request would cut the program's orderly end short.
    clearInterval(watch)
    work()
  }, OWNER_INTERVAL_MS)
  return watch
}

function fail(text) {
  console.error(text)
  process.exit(1)
}
