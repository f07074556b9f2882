// `npm start`, `npm run demo`, `npm test`, `npm run bench` and `npm run pack` from any state of the clone: packages as
// the lock file says, a Chromium, a fresh build, then the work itself. What is up to date is skipped. This file runs
// before anything is installed, so it uses nothing but Node.
import { spawn, spawnSync } from 'node:child_process'
import { createHash } from 'node:crypto'
import {
  accessSync,
  constants,
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  statSync,
  writeFileSync,
} from 'node:fs'
import path from 'node:path'
import { fileURLToPath } from 'node:url'

const root = path.dirname(path.dirname(fileURLToPath(import.meta.url)))
const [task, ...rest] = process.argv.slice(2)
const node = path.join(root, 'node_modules', 'node', 'bin', process.platform === 'win32' ? 'node.exe' : 'node')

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
  },
}
if (!tasks[task]) fail(`usage: node scripts/run.mjs ${Object.keys(tasks).join('|')}`)

await once('node_modules', ['package-lock.json', 'package.json'], () =>
  npm('ci', '--no-audit', '--no-fund', '--loglevel=error'),
)
const chromium = findChromium() ?? installChromium()
await once('lib', sources(), () => run(node, ['scripts/build.mjs']))
process.env.KVR_CHROMIUM = chromium
await tasks[task]()

/** Runs `work`, which fills a folder, unless the files are as they were when it last succeeded. */
async function once(folder, files, work) {
  const hash = createHash('sha256')
  for (const file of files) {
    const { mtimeMs, size } = statSync(path.join(root, file))
    hash.update(`${file}\0${size}\0${folder === 'lib' ? mtimeMs : readFileSync(path.join(root, file))}\0`)
  }
  const digest = hash.digest('hex')
  const stamp = path.join(root, folder, '.up-to-date')
  if (existsSync(stamp) && readFileSync(stamp, 'utf8') === digest) return
  await work()
  mkdirSync(path.dirname(stamp), { recursive: true })
  writeFileSync(stamp, digest)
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

/** The setting first, then the search path, then where installers put it. */
function findChromium() {
  const set = process.env.KVR_CHROMIUM
  if (set) return executable(set) ? set : fail(`KVR_CHROMIUM names ${set}, which is not a program that can be started.`)
  const names = [
    'chromium',
    'chromium-browser',
    'google-chrome-stable',
    'google-chrome',
    'microsoft-edge',
    'chrome',
    'msedge',
  ]
  const suffix = process.platform === 'win32' ? '.exe' : ''
  const onPath = (process.env.PATH ?? '')
    .split(path.delimiter)
    .flatMap((dir) => names.map((name) => path.join(dir, name + suffix)))
  const programs = [process.env.PROGRAMFILES, process.env['PROGRAMFILES(X86)'], process.env.LOCALAPPDATA].filter(
    Boolean,
  )
  const usual = {
    darwin: ['Chromium', 'Google Chrome', 'Microsoft Edge'].map(
      (name) => `/Applications/${name}.app/Contents/MacOS/${name}`,
    ),
    win32: programs.flatMap((dir) =>
      [
        'Google\\Chrome\\Application\\chrome.exe',
        'Chromium\\Application\\chrome.exe',
        'Microsoft\\Edge\\Application\\msedge.exe',
      ].map((file) => path.join(dir, file)),
    ),
  }[process.platform] ?? ['/usr/lib/chromium/chromium', '/opt/google/chrome/chrome', '/snap/bin/chromium']
  return [...onPath, ...usual].find(executable)
}

function installChromium() {
  const apt = process.platform === 'linux' && existsSync('/usr/bin/apt-get')
  if (apt && process.getuid?.() === 0) {
    const env = { ...process.env, DEBIAN_FRONTEND: 'noninteractive' }
    spawnSync('apt-get', ['update', '-qq'], { stdio: 'inherit', env })
    spawnSync('apt-get', ['install', '-y', '-qq', 'chromium'], { stdio: 'inherit', env })
  }
  return (
    findChromium() ??
    fail(
      `No Chromium was found. ${apt ? 'Install it with "sudo apt-get install chromium"' : 'Install Chromium, Chrome or Edge'}, or name one in KVR_CHROMIUM.`,
    )
  )
}

function executable(file) {
  try {
    accessSync(file, constants.X_OK)
    return statSync(file).isFile()
  } catch {
    return false
  }
}

/** The npm that started this: the project has one of its own for sites, which can't replace itself while it runs. */
function npm(...args) {
  const started = process.env.npm_execpath
  return started?.endsWith('.js') ? run(process.execPath, [started, ...args]) : run('npm', args)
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
