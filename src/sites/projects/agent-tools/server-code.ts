import path from 'node:path'
import { isWithin } from '@kestrove-ai/kvr-fs'

/** What a site's server only hands on, or turns into something to look at. */
const SHOWN =
  /\.(md|txt|html?|css|svg|png|jpe?g|gif|webp|avif|ico|woff2?|ttf|otf|pdf|csv|xml|webmanifest|mp[34]|webm)$/i

/** Whether a site's server runs anything of a file with this text, or anything for it. */
export function isServerCode(root: string, file: string, text: string): boolean {
  const name = path.relative(root, file)
  if (/\.md$/i.test(name)) return loadsPrograms(root, file, text)
  if (/\.css$/i.test(name)) return takesPlugins(root, file, text)
  // Those at the top set up programs, as hidden ones and manifests do everywhere.
  const isData = /[\\/].*\.(json|ya?ml)$/i.test(name) && !/(^|[\\/])(\.|package\.json$)/i.test(name)
  return !isData && !SHOWN.test(name)
}

const PICTURE = /!\[[^\]]*\]\((https?:\/\/[^\s()<>\\]+|[^\s()<>?#%&:\\]+\.(png|jpe?g|gif|svg|webp|avif))( "[^"]*")?\)/gi

/** Astro loads the layout of a page, and whatever stands there as a picture, like modules. Only plain ones are known. */
function loadsPrograms(root: string, file: string, text: string): boolean {
  const layout = /^layout: *(["']?)([\w@~./-]+\.astro)\1 *\r?$/m
  const settings = text
    .split(/(?:^|\n)(?:---|\+\+\+)/)
    .slice(0, 2)
    .join('\n')
    .replace(layout, (line, _quote, target) => (isOfSite(root, file, target) ? '' : line))
  return text.replace(PICTURE, ' ').includes('![') || /layout|\\/i.test(settings)
}

/** Style sheets name plugins, which are programs, and may do so in another file. */
function takesPlugins(root: string, file: string, text: string): boolean {
  const imported = /@(?:import|reference)\s+(?:url\(\s*)?["']?([^"'()\s;\\]+)/gi
  const rest = text.replace(imported, (rule, target) => (isOfSite(root, file, target) ? '' : rule))
  return /@(plugin|config|import|reference)|composes/i.test(rest)
}

function isOfSite(root: string, file: string, target: string): boolean {
  return isWithin(root, path.resolve(path.dirname(file), target))
}
