// Installs the project's packages as its lock file says, for `scripts/run.mjs`, which runs before there are any: this
// file uses nothing but Node, and of that only what Node 18 has.
import { spawn } from 'node:child_process'
import {
  cpSync,
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs'
import path from 'node:path'

const NPM = path.join('node_modules', 'npm', 'bin', 'npm-cli.js')
/** npm would try for more than a minute to reach a registry that isn't there. */
const SOON = ['--fetch-retries=2', '--fetch-retry-mintimeout=500', '--fetch-retry-maxtimeout=2000']
const QUIET = ['--no-audit', '--no-fund', '--loglevel=error']
/** Whatever the user has set for npm: without the tools for the build, or the script that fetches Node, nothing starts. */
const COMPLETE = ['--include=dev', '--include=optional', '--ignore-scripts=false']
const OFFLINE =
  /\b(EAI_AGAIN|ENOTFOUND|ECONNREFUSED|ECONNRESET|ETIMEDOUT|ENETUNREACH|EHOSTUNREACH|ERR_SOCKET_TIMEOUT)\b/

export const programOf = (folder) =>
  path.join(folder, 'node_modules', 'node', 'bin', process.platform === 'win32' ? 'node.exe' : 'node')

/**
 * The installed packages stay as they are until the new ones are complete: they are made beside them. Throws an error
 * that a person understands.
 */
export async function installPackages(root) {
  const work = ownFolder(path.join(root, '.cache'))
  try {
    assertLinks(work)
    const installer = await findInstaller(root, path.join(work, 'installer'))
    for (const file of manifestsOf(root)) cpSync(path.join(root, file), path.join(work, file))
    await npm([programOf(installer), path.join(installer, NPM)], ['ci', ...COMPLETE, ...SOON, ...QUIET], work)
    replace(path.join(root, 'node_modules'), path.join(work, 'node_modules'))
  } finally {
    rmSync(work, { recursive: true, force: true })
  }
}

/** Another start may be at it too, and one that was killed has left its folder. */
function ownFolder(cache) {
  const start = 'packages-'
  for (const name of existsSync(cache) ? readdirSync(cache) : []) {
    if (name.startsWith(start) && !isAlive(Number(name.slice(start.length)))) {
      rmSync(path.join(cache, name), { recursive: true, force: true })
    }
  }
  const folder = path.join(cache, start + process.pid)
  mkdirSync(folder, { recursive: true })
  return folder
}

function isAlive(pid) {
  try {
    return process.kill(pid, 0)
  } catch {
    return false
  }
}

/**
 * Answers the folder that has the project's own Node and npm. A machine's Node may be of a version for which npm leaves
 * parts out that are needed later, and its npm may install parts for other machines.
 */
async function findInstaller(root, folder) {
  const { dependencies, allowScripts } = readJson(path.join(root, 'package.json'))
  const node = dependencies.node
  const npmVersion = readJson(path.join(root, 'package-lock.json')).packages['node_modules/npm'].version
  const isWanted = (name, version) => {
    const manifest = path.join(root, 'node_modules', name, 'package.json')
    return existsSync(manifest) && readJson(manifest).version === version
  }
  if (isWanted('node', node) && isWanted('npm', npmVersion) && existsSync(programOf(root))) return root

  mkdirSync(folder, { recursive: true })
  const manifest = { private: true, dependencies: { node, npm: npmVersion }, allowScripts: { node: allowScripts.node } }
  writeFileSync(path.join(folder, 'package.json'), JSON.stringify(manifest))
  // The npm that started this, if one did.
  const started = process.env.npm_execpath
  const command = started?.endsWith('.js') ? [process.execPath, started] : ['npm']
  await npm(command, ['install', '--no-package-lock', ...COMPLETE, ...SOON, ...QUIET], folder)
  return folder
}

/** What npm reads of the project: its own files, and the manifests of the packages in it. */
function manifestsOf(root) {
  const { workspaces } = readJson(path.join(root, 'package.json'))
  const folders = workspaces.flatMap((pattern) => {
    if (!pattern.endsWith('/*')) return [pattern]
    const parent = pattern.slice(0, -2)
    return readdirSync(path.join(root, parent)).map((name) => `${parent}/${name}`)
  })
  const manifests = folders.map((folder) => `${folder}/package.json`)
  return ['package.json', 'package-lock.json', '.npmrc', ...manifests].filter((file) =>
    existsSync(path.join(root, file)),
  )
}

async function npm([program, ...script], args, cwd) {
  const shell = process.platform === 'win32' && program === 'npm'
  const child = spawn(program, [...script, ...args], { cwd, shell, stdio: ['ignore', 'ignore', 'pipe'] })
  const stop = () => child.kill()
  process.once('SIGTERM', stop)
  let said = ''
  child.stderr.on('data', (data) => (said += data))
  const code = await new Promise((resolve) => {
    child.once('error', (error) => resolve(error.code))
    child.once('close', resolve)
  })
  process.off('SIGTERM', stop)
  if (code === 'ENOENT') throw new Error('npm is not installed. It comes with Node, or in a package of its own.')
  if (code === 0) return
  if (OFFLINE.test(said)) throw new Error('The packages could not be fetched: their registry cannot be reached.')
  throw new Error(`The packages could not be installed:\n${said.trim()}`)
}

/** Folders that are shared with Windows, or lie on some sticks, can't have them. Windows has links of its own kind. */
function assertLinks(folder) {
  if (process.platform === 'win32') return
  try {
    symlinkSync('nowhere', path.join(folder, 'link'))
  } catch {
    throw new Error(
      'The packages need symbolic links, which the disk of this folder does not have. Move the project to another disk.',
    )
  }
}

function replace(folder, next) {
  const former = `${next}.former`
  if (existsSync(folder)) {
    try {
      renameSync(folder, former)
    } catch {
      // The lower layers of a container can't be moved.
      rmSync(folder, { recursive: true, force: true })
    }
  }
  renameSync(next, folder)
  rmSync(former, { recursive: true, force: true })
}

function readJson(file) {
  return JSON.parse(readFileSync(file, 'utf8'))
}
