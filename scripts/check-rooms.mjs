// Holds every import against `rooms.json`: one line a room, top floor first, with the rooms that it may import. Each
// may name only rooms below it, `x/*` means x with its own folders, and everybody may import `src/common`.
import { globSync, readFileSync } from 'node:fs'
import path from 'node:path'

/** What both halves of the program may take of `src/common`, beside its contracts. */
const FOR_PAGES = ['mask-secrets', 'message-of', 'records'].map((name) => `src/common/${name}.ts`)
/**
 * Only relative specifiers match, so packages imported by name are not held against the rooms.
 * `from '../a/b.ts'`, `import './b.ts'` and `import('./b.ts')` each give their path as the first
 * group.
 */
const SPECIFIER = /\b(?:from|import)[\s(]*['"](\.{1,2}\/[^'"]+)['"]/g

const mayImport = readRooms(JSON.parse(readFileSync('rooms.json', 'utf8')))
/**
 * Longest first, because `refusal` takes the first room that fits: with rooms `src/a` and
 * `src/a/b`, a file under `src/a/b/` has to land in the nested one.
 */
const names = [...mayImport.keys()].sort((a, b) => b.length - a.length)
const faults = []

const found = globSync('{src,client-packages,native-ui,platform}/**/*.{ts,tsx}', { exclude: ['**/node_modules'] })
for (const file of found.map((name) => name.replaceAll(path.sep, '/'))) {
  for (const [, specifier] of readFileSync(file, 'utf8').matchAll(SPECIFIER)) {
    const target = path.posix.join(path.posix.dirname(file), specifier)
    const reason = refusal(file, target)
    if (reason) faults.push(`${file} imports ${target}: ${reason}`)
  }
}

if (faults.length) console.error(`${faults.join('\n')}\n${faults.length} imports that rooms.json doesn't allow`)
process.exitCode = faults.length ? 1 : 0

function readRooms(rows) {
  const order = Object.keys(rows)
  const full = (name) => (name.startsWith('client-packages') ? name : `src/${name}`)
  return new Map(
    order.map((room, floor) => {
      const allowed = rows[room].flatMap((name) => {
        if (name === '*') return order.slice(floor + 1).filter((other) => other.startsWith('src/'))
        if (!name.endsWith('/*')) return [full(name)]
        const parent = full(name.slice(0, -2))
        return order.filter((other) => other !== room && (other === parent || other.startsWith(`${parent}/`)))
      })
      const above = allowed.filter((other) => order.indexOf(other) <= floor)
      if (above.length) faults.push(`rooms.json: ${room} names ${above.join(', ')}, which isn't below it`)
      return [room, allowed]
    }),
  )
}

/**
 * Gives the reason as text, or something falsy where the import is allowed. The order of the rules
 * matters: `src/client` is settled without its list in `rooms.json`, while another page that takes
 * a contract passes the page rules and must still get through `open`.
 */
function refusal(file, target) {
  const [from, to] = [file, target].map((name) => names.find((room) => name.startsWith(`${room}/`)))
  const contract = /-contract\.tsx?$/.test(target)
  if (!file.startsWith('src/')) {
    // A file or target that lies in no listed room passes here.
    if (!target.startsWith('src/')) return from && to && !open(from, to) && `${from} may not import ${to}`
    return !(contract && /^(client-packages|native-ui)\//.test(file)) && 'only contracts of src are open to it'
  }
  if (target.startsWith('client-packages/')) return !inPage(file) && 'only the page may import it'
  if (!target.startsWith('src/')) return false
  if (from === 'src/client') return !(contract || inPage(target) || FOR_PAGES.includes(target)) && 'not of the page'
  if (inPage(target) && !inPage(file)) return 'only src/client imports from a page'
  if (inPage(file) && !(contract || inPage(target) || FOR_PAGES.includes(target))) return 'not of the page'
  if (inPage(file) && inPage(target) && from !== to) return 'only src/client imports from another page'
  return !open(from, to) && `${from} may not import ${to}`
}

function open(from, to) {
  return from === to || to === 'src/common' || mayImport.get(from).includes(to)
}

/**
 * Goes by the path alone: `src/a/page/b.ts` counts as a page, and so does whatever lies under
 * `src/client/`.
 */
function inPage(file) {
  return file.startsWith('src/client/') || /\/page\//.test(file)
}
