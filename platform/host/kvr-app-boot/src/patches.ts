import { readFileSync } from 'node:fs'
import { readFile, stat } from 'node:fs/promises'
import path from 'node:path'
import { withFileLock, writeFileAtomic } from '@kestrove-ai/kvr-atomic-write'
import type { LoaderPatch, LoaderRow } from '@kestrove-ai/ravlin-plugin-loader'
import type { Document, Node, ScalarTag } from 'yaml'
import { isAlias, isMap, isSeq, Scalar, YAMLMap, YAMLSeq } from 'yaml'
import { parseWithLongLists } from './long-lists.ts'

/**
 * Reads one patch file, or the plugin list of an agent preset, whose entries are written like patches.
 * `!!js` marks an expression that is evaluated when its row loads.
 */
export function loadOverlayPatches(app: string, file: string): LoaderPatch[] {
  return patchesOf(app, file, readList(app, file))
}

function patchesOf(app: string, file: string, values: unknown[]): LoaderPatch[] {
  if (!values.every(isPatch)) throw new Error(`${app}: ${file} must hold a list of patches`)
  return values
}

/** The rows that a root configuration file holds itself. */
export function readRootRows(app: string, file: string): LoaderRow[] {
  return readList(app, file) as LoaderRow[]
}

/** Absolute paths of the patch files that a bundle's manifest declares. */
export function bundlePatchPaths(packageDir: string, bundle: { patch: string | readonly string[] }): string[] {
  return [bundle.patch].flat().map((file) => path.resolve(packageDir, file))
}

interface OverrideChange {
  id: string
  disabled?: boolean
  /** Fields to set; null takes one out. Where they depend on what the file holds, a function of that. */
  config?: Config | ((present: Readonly<Config>) => Config)
}

type Config = Record<string, unknown>

interface Override extends OverrideChange {
  config: Config
}

/**
 * Writes one override into a patch file. Everything else in the file stays, comments too, and a file
 * that cannot be read stays as it is. Answers what the file says then.
 */
export async function saveOverride(app: string, file: string, change: OverrideChange): Promise<LoaderPatch[]> {
  return withFileLock(file, async () => {
    // Decoding it while it is read takes several times as long.
    const found = await Promise.all([readFile(file), stat(file)]).catch((error: NodeJS.ErrnoException) => {
      if (error.code !== 'ENOENT') throw error
      return undefined
    })
    const [text, mode] = found ? [found[0].toString(), found[1].mode & 0o777] : ['', 0o600]
    const document = parseList(app, file, text)
    const { id, disabled, config = {} } = change
    const fields = typeof config === 'function' ? config(configOf(valuesOf(app, file, document), id)) : config
    applyChange(document, { id, disabled, config: fields })
    const patches = patchesOf(app, file, valuesOf(app, file, document))
    await writeFileAtomic(file, document.toString({ lineWidth: 0 }), { mode, dirMode: 0o700 })
    return patches
  })
}

/** What all overrides of a row say together. */
function configOf(patches: unknown[], id: string): Config {
  const overrides = patches.filter((patch) => isRecord(patch) && patch.id === id && !('insert' in patch))
  return Object.assign({}, ...overrides.map((override) => (override as { config?: Config }).config))
}

function applyChange(document: Document, { id, disabled, config }: Override): void {
  const list = document.contents as YAMLSeq
  const former = ownOverrides(document, id)
  let override = former.at(-1)
  if (!override) {
    override = new YAMLMap()
    override.set('id', id)
    // An empty list is written `[]`; what follows in that style would be hard to read.
    if (!list.items.length) list.flow = false
    list.add(override)
  }
  if (disabled !== undefined) override.set('disabled', disabled)
  for (const [key, value] of Object.entries(config)) {
    if (value === undefined || value === null) {
      // Whoever edits by hand may have set it more than once.
      for (const item of former) if (isMap(item.get('config'))) item.deleteIn(['config', key])
      continue
    }
    if (!isMap(override.get('config'))) override.set('config', new YAMLMap())
    const present = override.getIn(['config', key], true)
    // An expression would stay one, with the value as its source.
    if (present instanceof Expression) override.deleteIn(['config', key])
    // A plain value goes into the node that is there, which keeps the comment behind it.
    override.setIn(['config', key], typeof value === 'object' ? newNode(document, value, present) : value)
  }
  // Written as `{}`, it would hold later fields in that style too.
  if ((override.get('config') as YAMLMap | undefined)?.items.length === 0) override.delete('config')
}

/** Entries of a list that were there already stay as somebody has written them, with their comments. */
function newNode(document: Document, value: object, present: unknown): Node {
  // The parser refuses files with many aliases, and values that share something would have them.
  const node = document.createNode(value, { aliasDuplicateObjects: false }) as Node
  if (!Array.isArray(value) || !isSeq<Node>(node) || !isSeq<Node>(present)) return node
  const known = new Map(present.items.map((item) => [JSON.stringify(item), item]))
  node.items = value.map((entry, index) => known.get(JSON.stringify(entry)) ?? node.items[index]!)
  return node
}

function ownOverrides(document: Document, id: string): YAMLMap[] {
  return (document.contents as YAMLSeq).items.filter((item): item is YAMLMap => isMap(item) && isOwn(item, id))
}

/** An override that may be changed: one with a name has a narrower meaning, and an alias is shared. */
function isOwn(item: YAMLMap, id: string): boolean {
  return item.get('id') === id && !item.has('insert') && !item.has('name') && !isAlias(item.get('config', true))
}

/** What the build has read already, by its text: the parser takes longer than all else that composes a host. */
let known: Readonly<Record<string, string>> | undefined

function readKnown(): Readonly<Record<string, string>> {
  try {
    return JSON.parse(readFileSync(new URL('./known-lists.json', import.meta.url), 'utf8'))
  } catch {
    // The sources run without a build.
    return {}
  }
}

function readList(app: string, file: string): unknown[] {
  const text = readFileSync(file, 'utf8')
  known ??= readKnown()
  if (Object.hasOwn(known, text)) return JSON.parse(known[text]!)
  return valuesOf(app, file, parseList(app, file, text))
}

function valuesOf(app: string, file: string, document: Document): unknown[] {
  try {
    return document.toJS()
  } catch (error) {
    // An alias without its anchor.
    throw new Error(`${app}: cannot read ${file}: ${withoutQuote((error as Error).message)}`)
  }
}

/** An expression stays as it is written, and is read as one. */
class Expression extends Scalar<string> {
  override toJSON() {
    return { __jsExpr: this.value }
  }
}

const expression: ScalarTag = { tag: 'tag:yaml.org,2002:js', resolve: (text) => new Expression(text) }

/** A file that holds a list, or nothing yet. */
function parseList(app: string, file: string, text: string): Document {
  const document = parseWithLongLists(text, { customTags: [expression], prettyErrors: false })
  const [error] = document.errors
  if (error) {
    const lines = text.slice(0, error.pos[0]).split('\n')
    const place = `line ${lines.length}, column ${lines.at(-1)!.length + 1}`
    throw new Error(`${app}: cannot read ${file}: ${place}: ${withoutQuote(error.message)}`)
  }
  if (document.contents === null) document.contents = new YAMLSeq() as never
  if (!isSeq(document.contents)) throw new Error(`${app}: ${file} must hold a list`)
  return document
}

/** The file may hold keys and passwords. The parser quotes it at the end of a message, pretty ones also below. */
function withoutQuote(message: string): string {
  return message.replace(/(?<=\S): .*|(?<= sequence) .*/s, '')
}

function isPatch(value: unknown): value is LoaderPatch {
  if (!isRecord(value)) return false
  if ('insert' in value) return Array.isArray(value.insert) && value.insert.every(isRecord)
  return typeof (value.id ?? value.name) === 'string' || value.group === true
}

function isRecord(value: unknown): value is Record<string, unknown> {
  return typeof value === 'object' && value !== null && !Array.isArray(value)
}
