// Finds the browser that draws the windows, for `scripts/run.mjs`, which runs before anything is installed: this file
// uses nothing but Node, and of that only what Node 18 has.
import { spawnSync } from 'node:child_process'
import { accessSync, constants, existsSync, readFileSync, realpathSync, statSync } from 'node:fs'
import path from 'node:path'

const hasApt = process.platform === 'linux' && existsSync('/usr/bin/apt-get')
/** Ubuntu's package only installs a Snap. */
const hasChromiumPackage = hasApt && !/^ID=ubuntu$/m.test(readFileSync('/etc/os-release', 'utf8'))
const CHINESE_FONT = 'fonts-wqy-microhei'

/** Answers its program, and installs one where that is possible. Throws an error that a person understands. */
export function provideChromium() {
  const found = findChromium()
  if (!found && hasChromiumPackage && process.getuid?.() === 0) {
    console.log('Installing Chromium …')
    apt('chromium', CHINESE_FONT)
  }
  const program = found ?? findChromium()
  if (program) return program
  const advice = hasChromiumPackage
    ? `Install it with "sudo apt-get install chromium ${CHINESE_FONT}"`
    : `Install Chromium, Chrome or Edge${process.platform === 'linux' ? ', but not as a Snap' : ''}`
  throw new Error(`No Chromium was found. ${advice}, or name one in KVR_CHROMIUM.`)
}

/** Says so where Chinese texts would be empty boxes: some stand in the window whatever its language. */
export function adviseOnFonts() {
  if (process.platform !== 'linux') return
  const { status, stdout } = spawnSync('fc-list', [':lang=zh', 'family'], { encoding: 'utf8' })
  if (status !== 0 || stdout.trim()) return
  const advice = hasApt ? `: install one with "sudo apt-get install ${CHINESE_FONT}"` : ''
  console.log(`This system has no font for Chinese, so some texts will be empty boxes${advice}.`)
}

/** The setting first, then the search path, then where installers put it. */
function findChromium() {
  const set = process.env.KVR_CHROMIUM
  if (set) {
    if (isProgram(set)) return set
    throw new Error(`KVR_CHROMIUM names ${set}, which is not a program that can be started.`)
  }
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
  }[process.platform] ?? ['/usr/lib/chromium/chromium', '/opt/google/chrome/chrome']
  return [...onPath, ...usual].find((file) => isProgram(file) && !isSnap(file))
}

/** What it says of a failure is no help: the user hears what to do instead. */
function apt(...packages) {
  const env = { ...process.env, DEBIAN_FRONTEND: 'noninteractive' }
  const soon = ['Acquire::Retries=0', 'Acquire::http::Timeout=10', 'Acquire::https::Timeout=10']
  const options = { stdio: 'ignore', env }
  const common = ['-qq', ...soon.flatMap((setting) => ['-o', setting])]
  spawnSync('apt-get', ['update', ...common], options)
  spawnSync('apt-get', ['install', '-y', ...common, ...packages], options)
}

/** It could read no hidden folder of its user, and so not its own profile. Ubuntu starts one by a script. */
function isSnap(program) {
  const place = realpathSync(program)
  if (place === '/usr/bin/snap' || place.startsWith('/snap/')) return true
  return statSync(place).size < 10_000 && readFileSync(place, 'utf8').includes('/snap/bin/')
}

function isProgram(file) {
  try {
    accessSync(file, constants.X_OK)
    return statSync(file).isFile()
  } catch {
    return false
  }
}
