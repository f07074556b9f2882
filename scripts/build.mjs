// Builds every package of the repository from its manifest: each entry of `exports` names its
// source under `types` and its output under `default`. Pages of `native-ui/` are built file by file.
// Only changed files are written, whole, so a running program or test never meets half a file.
//
//   node scripts/build.mjs            everything
//   node scripts/build.mjs ravlin …   the packages whose folder or name holds one of the words
import { existsSync, globSync, mkdirSync, readdirSync, readFileSync, renameSync, rmSync, writeFileSync } from 'node:fs'
import { glob } from 'node:fs/promises'
import path from 'node:path'
import { fileURLToPath, pathToFileURL } from 'node:url'
import { build, transform } from 'esbuild'
import { pageScripts, programs } from './programs.mjs'

const root = path.dirname(path.dirname(fileURLToPath(import.meta.url)))

/** Packages that the page hands to every module instead of letting each carry a copy. */
const SHARED_PAGE_MODULES = [
  'react',
  'react/jsx-runtime',
  'react-dom',
  'react-dom/client',
  '@kestrove-ai/ravlin',
  '@kestrove-ai/kvr-client-store',
  '@kestrove-ai/kvr-client-ui-primitives',
]

/** What every start needs of outside packages that consist of many small files, or the first site. Each becomes one. */
const OUTSIDE = ['zod', 'yaml', 'ws', 'semver/functions/parse.js', 'semver']

const common = {
  bundle: true,
  write: false,
  logLevel: 'silent',
  sourcemap: 'linked',
  target: 'es2024',
  jsx: 'automatic',
  charset: 'utf8',
  loader: { '.css': 'text', '.svg': 'text', '.html': 'text' },
}

// Other projects of packages are built with this too, and have no such application.
const isInUse = await import('./is-running.mjs').then(
  ({ isRunning }) => isRunning(),
  () => false,
)
const words = process.argv.slice(2)
const failures = []
const started = performance.now()
let written = 0

const dirs = await packages()
await Promise.all(dirs.map((dir) => buildPackage(dir, 'node')))
// The page carries what the packages above were built into.
await Promise.all(dirs.map((dir) => buildPackage(dir, 'page')))
if (!words.length && !failures.length) await prepareStart()

for (const text of failures) console.error(text)
console.log(`built in ${Math.round(performance.now() - started)} ms, ${written} files changed`)
process.exitCode = failures.length ? 1 : 0

async function packages() {
  const found = ['.']
  for await (const file of glob('platform/{durable-files,webview,host/*,maker/*}/package.json', { cwd: root }))
    found.push(path.dirname(file))
  return words.length
    ? found.filter((dir) => words.some((word) => (dir === '.' ? 'kvr-plugin-desktop' : dir).includes(word)))
    : found
}

async function buildPackage(dir, side) {
  const manifest = JSON.parse(readFileSync(path.join(root, dir, 'package.json'), 'utf8'))
  const entries = { node: {}, client: {}, page: {} }
  for (const [subpath, target] of Object.entries(manifest.exports ?? {})) {
    if (typeof target !== 'object') continue
    const kind = subpath === './client' ? 'client' : subpath === './page' ? 'page' : 'node'
    entries[kind][path.basename(target.default, '.js')] = target.types
  }
  if (dir === '.') {
    Object.assign(entries.node, programs)
    Object.assign(entries.page, pageScripts)
  }
  if (side === 'node') {
    return bundle(dir, entries.node, {
      format: 'esm',
      platform: 'node',
      packages: 'external',
      splitting: true,
      chunkNames: 'chunks/[name]-[hash]',
    })
  }
  const whole = { platform: 'browser', minify: true, define: { 'process.env.NODE_ENV': '"production"' } }
  const nativePages = dir === '.' ? globSync('native-ui/*/index.{html,css,tsx}', { cwd: root }) : []
  await Promise.all([
    bundlePageModule(dir, manifest.name, entries.client),
    bundle(dir, entries.page, { ...whole, format: 'iife' }),
    bundle(dir, nativePages, { ...whole, format: 'esm', outbase: '.', loader: { '.html': 'copy' } }),
  ])
}

async function bundle(dir, entryPoints, options) {
  if (!Object.keys(entryPoints).length) return
  try {
    const result = await build({
      ...common,
      ...options,
      absWorkingDir: path.join(root, dir),
      entryPoints,
      outdir: 'lib',
    })
    for (const file of result.outputFiles) writeChanged(file.path, file.contents)
    if (options.splitting) removeStaleChunks(path.join(root, dir, 'lib', 'chunks'), result.outputFiles)
  } catch (error) {
    failed(dir, error)
  }
}

function failed(dir, error) {
  const texts = (error.errors ?? [{ text: error.message }]).map(
    ({ text, location }) => `${location ? `${path.join(dir, location.file)}:${location.line}: ` : `${dir}: `}${text}`,
  )
  failures.push(texts.join('\n'))
}

/**
 * A page package is one script. What it imports by `import()` has files of its own, named by their content; what both
 * need is in the first one, so that it runs once.
 */
async function bundlePageModule(dir, name, entryPoints) {
  if (!Object.keys(entryPoints).length) return
  try {
    const { outputFiles, metafile } = await build({
      ...common,
      absWorkingDir: path.join(root, dir),
      entryPoints,
      outdir: 'lib',
      sourcemap: false,
      format: 'esm',
      splitting: true,
      metafile: true,
      minify: true,
      platform: 'browser',
      external: SHARED_PAGE_MODULES,
      chunkNames: 'later/[name]-[hash]',
      // The files import each other by these names, which the page's loader knows them by.
      publicPath: name,
    })
    const outputs = Object.entries(metafile.outputs)
    const neededBy = (file, found = new Set()) => {
      if (found.has(file)) return found
      found.add(file)
      for (const { path, kind, external } of metafile.outputs[file].imports)
        if (kind === 'import-statement' && !external) neededBy(path, found)
      return found
    }
    const texts = new Map(outputFiles.map((file) => [path.basename(file.path), file.text]))
    const [first] = outputs.find(([file]) => path.posix.dirname(file) === 'lib')
    const inFirst = neededBy(first)
    const written = []
    for (const [file, { entryPoint }] of outputs) {
      if (!entryPoint) continue
      const parts = [...neededBy(file)].filter((part) => file === first || !inFirst.has(part))
      const scripts = await Promise.all(
        parts.map((part) => {
          const id = part === first ? name : part.replace(/^lib/, name)
          return pageScript(name, id, texts.get(path.basename(part)))
        }),
      )
      written.push({ path: path.join(root, dir, file) })
      writeChanged(path.join(root, dir, file), Buffer.from(scripts.join('')))
    }
    removeStaleChunks(path.join(root, dir, 'lib', 'later'), written)
  } catch (error) {
    failed(dir, error)
  }
}

/** Gives a module to the page's loader, which answers what it asks for. */
async function pageScript(name, id, text) {
  const asked = text.replaceAll(`import("${name}/later/`, `require.later("${name}/later/`)
  const { code } = await transform(asked, { format: 'cjs', minify: true, charset: 'utf8', target: common.target })
  return `__ModuleLoader__.load({id:${JSON.stringify(id)},factory(require){const module={exports:{}};const exports=module.exports;${code}return module.exports}});\n`
}

/** What would be the same at every start is done here. A start that finds none of it does it then. */
async function prepareStart() {
  await Promise.all([bundleOutside(), readPatchFiles()])
  writeKnownModules()
}

async function readPatchFiles() {
  const boot = path.join(root, 'platform/host/kvr-app-boot/lib')
  const known = path.join(boot, 'known-lists.json')
  // It would answer from there.
  rmSync(known, { force: true })
  const { loadOverlayPatches } = await import(pathToFileURL(path.join(boot, 'index.js')).href)
  const lists = globSync('{.,platform/*/*}/ravlin.patch.yml', { cwd: root }).map((file) => [
    readFileSync(path.join(root, file), 'utf8'),
    JSON.stringify(loadOverlayPatches('build', path.join(root, file))),
  ])
  // Without plugins of its own, the root configuration of a profile is an empty list.
  writeChanged(known, Buffer.from(JSON.stringify(Object.fromEntries([...lists, ['[]\n', '[]']]))))
}

async function bundleOutside() {
  await Promise.all(
    OUTSIDE.map(async (specifier) => {
      const names = Object.keys(await import(specifier)).filter((name) => name !== 'module.exports')
      const { outputFiles } = await build({
        ...common,
        sourcemap: false,
        minifyWhitespace: true,
        minifySyntax: true,
        stdin: { contents: `export { ${names} } from '${specifier}'`, resolveDir: root },
        outfile: path.join(root, outsideFile(specifier)),
        format: 'esm',
        platform: 'node',
        banner: { js: `import { createRequire } from 'node:module';const require = createRequire(import.meta.url);` },
      })
      for (const file of outputFiles) writeChanged(file.path, file.contents)
    }),
  )
}

/** Where the launcher finds what the modules of all packages import by name. */
function writeKnownModules() {
  const files = Object.fromEntries(OUTSIDE.map((specifier) => [specifier, outsideFile(specifier)]))
  for (const file of [
    'package.json',
    ...globSync('platform/{durable-files,webview,host/*,maker/*}/package.json', { cwd: root }),
  ]) {
    const { name, exports = {} } = JSON.parse(readFileSync(path.join(root, file), 'utf8'))
    const place = file === 'package.json' ? '' : `node_modules/${name}`
    for (const [subpath, target] of Object.entries(exports)) {
      if (target.default) files[name + subpath.slice(1)] = path.posix.join(place, target.default)
    }
  }
  writeChanged(path.join(root, 'lib', 'modules.json'), Buffer.from(JSON.stringify(files)))
}

function outsideFile(specifier) {
  return `lib/outside/${specifier.replaceAll('/', '-').replace(/\.js$/, '')}.js`
}

/** The application loads many of them only when it needs them. Those that it still may need go with a later build. */
function removeStaleChunks(folder, files) {
  if (isInUse) return
  const current = new Set(files.map((file) => path.relative(folder, file.path)))
  for (const name of existsSync(folder) ? readdirSync(folder) : []) {
    if (!current.has(name)) rmSync(path.join(folder, name))
  }
}

function writeChanged(file, contents) {
  try {
    if (readFileSync(file).equals(contents)) return
  } catch {
    mkdirSync(path.dirname(file), { recursive: true })
  }
  const partial = `${file}.${process.pid}.tmp`
  try {
    writeFileSync(partial, contents)
    renameSync(partial, file)
  } finally {
    rmSync(partial, { force: true })
  }
  written += 1
}
