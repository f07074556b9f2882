import path from 'node:path'
import { isWithin } from '@kestrove-ai/kvr-fs'
import { parseJson } from '../../../common/records.ts'
import { parseYaml } from '../../../common/yaml-document.ts'

/** What a site's server only hands on, or turns into something to look at. */
const SHOWN = /\.(txt|svg|png|jpe?g|gif|webp|avif|ico|woff2?|ttf|otf|pdf|csv|xml|webmanifest|mp[34]|webm)$/i

/** What servers also look for in the folders around a site. */
const FOUND_FROM_BELOW = /^(.*?)[\\/](?:node_modules[\\/].*|package\.json|[^\\/]*postcss[^\\/]*)$/i

/** Whether a site's server would find the file: in its own folder, or as a package or its settings around that. */
export function isInReach(root: string, file: string): boolean {
  const around = FOUND_FROM_BELOW.exec(file)?.[1]
  return isWithin(root, file) || (around !== undefined && isWithin(around || path.sep, root))
}

interface Change {
  before?: { text: string }
  after: string
}

/** Whether a site's server runs anything of a file that is changed so, or anything new for it. */
export function isServerCode(root: string, file: string, { before, after: text }: Change): boolean {
  const name = path.relative(root, file)
  // Astro writes the names of pages into its own program, between such signs.
  if (name.includes('"')) return true
  if (/\.md$/i.test(name)) return loadsPrograms(root, file, text)
  if (/\.css$/i.test(name)) return takesPlugins(root, file, withoutPluginsOf(before?.text ?? '', text))
  // It does the same with the names of slots.
  if (/\.html?$/i.test(name)) return /<slot(?!\s*\/?>)/i.test(text)
  // Those at the top set up programs, as hidden ones and manifests do everywhere, and the settings of compilers.
  const isData = /[\\/].*\.(json|ya?ml)$/i.test(name) && !/(^|[\\/])(\.|[jt]sconfig|package\.json$)/i.test(name)
  return isData ? importsFile(text) : !SHOWN.test(name)
}

/** Astro imports the pictures of an entry. It knows them by their end, and runs the file before a question mark. */
function importsFile(data: string): boolean {
  let found = false
  const look = (_key: string, value: unknown) => {
    found ||= typeof value === 'string' && /^(?!https?:\/\/).*\?.*\.\w{3,4}$/s.test(value)
    return value
  }
  try {
    JSON.stringify(parseJson(data) ?? parseYaml(data), look)
    return found
  } catch {
    return /[?\\]/.test(data)
  }
}

/** A picture in Markdown, in a form so plain that no reader can take another end for its own. */
const PICTURE =
  /!\[[^[\]\\`<]*\]\((https?:\/\/[^\s()<>\\]+|[^\s()<>?#%&:\\]+\.(png|jpe?g|gif|svg|webp|avif))( "[^"[]*")?\)/gi

/** Astro loads the layout of a page, and whatever stands there as a picture, like modules. Only plain ones are known. */
function loadsPrograms(root: string, file: string, text: string): boolean {
  if (text.replace(PICTURE, ' ').includes('![')) return true
  const [before, settings] = text.trimStart().split(/(?:^|\n)(?:---|\+\+\+)/)
  if (before || settings === undefined) return false
  const layout = /^layout: *(["']?)([\w@~./-]+\.astro)\1 *\r?$/m
  const others = settings.replace(layout, (line, _quote, target) => (isOfSite(root, file, target) ? '' : line))
  // Beside the first line stands the language of the settings, which can be JavaScript.
  const isPlain = /^\s*---[ \t\r]*\n/.test(text)
  return !isPlain || /layout|\\/i.test(others) || importsFile(others)
}

/** Many a style sheet has begun with some, and whoever changes a colour there programs nothing. */
function withoutPluginsOf(before: string, text: string): string {
  const known = before.match(/@(?:plugin|config)\s+(["'])[^"'\\\n]+\1/g) ?? []
  return known.reduce((rest, rule) => rest.replaceAll(rule, ''), text)
}

/** Style sheets name plugins, which are programs, and may do so in another file. */
function takesPlugins(root: string, file: string, text: string): boolean {
  const imported = /@(?:import|reference)\s+(?:url\(\s*)?(?:(["'])([^"'\s\\]+)\1|([^"'()\s;\\]+))(?=[\s;)]|$)/gi
  const isStyle = (target: string) =>
    /^https?:/.test(target) || (isOfSite(root, file, target) && !/\.(?!css$)\w+$/i.test(target))
  const rest = text.replace(imported, (rule, _quote, quoted, bare) => (isStyle(quoted ?? bare) ? '' : rule))
  // Tailwind leaves out comments, also in the middle of a word.
  return /@(plugin|config|import|reference|[\w-]*\/\*)|composes/i.test(rest)
}

function isOfSite(root: string, file: string, target: string): boolean {
  return isWithin(root, path.resolve(path.dirname(file), target))
}
