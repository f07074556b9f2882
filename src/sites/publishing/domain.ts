import { hash } from 'node:crypto'
import { lstat, mkdir, realpath } from 'node:fs/promises'
import path from 'node:path'
import { withFileLock, writeFileAtomic } from '@kestrove-ai/kvr-atomic-write'
import { isRecord } from '../../common/records.ts'
import { readRegularFile } from '../../common/regular-file.ts'
import { isPresent } from '../git/folder-identity.ts'
import type { LocalSitesService } from '../projects/local-sites.ts'

export interface SitePublishDomain {
  domain: string
  /** Names exactly this content of the file; a save is made on what was read. */
  version: string
}

/** Reads the domain that a site is published under, or replaces it. Nothing else of the site's configuration changes. */
export async function sitePublishDomain(
  sites: Pick<LocalSitesService, 'withPublishAccess'>,
  root: string,
  update?: SitePublishDomain,
): Promise<SitePublishDomain> {
  const file = path.join(root, 'planning', 'site.config.json')
  return await sites.withPublishAccess(root, async (scope) => {
    // A file that may not be read is not locked either.
    const found = await readConfig(root, file)
    if (!found.isPresent) {
      if (!update) return { domain: '', version: found.version }
      await mkdir(path.dirname(file), { recursive: true })
    }
    return await withFileLock(file, async () => {
      const { text, config, version, mode } = await readConfig(root, file)
      if (!update) return { domain: typeof config.domain === 'string' ? config.domain : '', version }
      const domain = checkedDomain(update.domain)
      if (update.version !== version) throw new Error('The configuration has changed since it was read.')
      const changed = withDomain(text, domain)
      scope.assertCurrent()
      await writeFileAtomic(file, changed, { mode: mode || 0o644 })
      return { domain, version: versionOf(changed) }
    })
  })
}

const MAX_CONFIG_BYTES = 1024 * 1024
const MAX_DOMAIN_LENGTH = 2048
const UTF8 = new TextDecoder('utf-8', { fatal: true, ignoreBOM: true })

/** A project that was not made here may have none yet; the first domain makes it. */
async function readConfig(root: string, file: string) {
  const isThere = await isPresent(file)
  if (!isThere && !(await isPresent(path.dirname(file)))) return NO_CONFIG
  const inRoot = path.relative(await realpath(root), await realpath(isThere ? file : path.dirname(file)))
  if (!inRoot || path.isAbsolute(inRoot) || inRoot === '..' || inRoot.startsWith(`..${path.sep}`)) {
    throw new Error('The configuration lies outside of the project.')
  }
  if (!isThere) return NO_CONFIG
  // Fails for any other encoding, of which a save would destroy the characters.
  const text = UTF8.decode(readRegularFile(file, MAX_CONFIG_BYTES, 'The configuration'))
  const config: unknown = JSON.parse(text)
  if (!isRecord(config)) throw new Error('The configuration is no object.')
  return { isPresent: true, text, config, version: versionOf(text), mode: (await lstat(file)).mode & 0o777 }
}

const NO_CONFIG = {
  isPresent: false,
  text: '{}',
  config: {} as Record<string, unknown>,
  version: versionOf(''),
  mode: 0,
}

function versionOf(text: string): string {
  return hash('sha256', text)
}

function checkedDomain(domain: string): string {
  const trimmed = domain.trim()
  if (!trimmed || domain.length > MAX_DOMAIN_LENGTH || /[\0-\x1f\x7f]/.test(domain)) {
    throw new Error('This is no domain.')
  }
  return trimmed
}

/** The same configuration with another domain, indented and with line breaks as before. */
function withDomain(text: string, domain: string): string {
  const indentation = /\n([\t ]+)"/.exec(text)?.[1] ?? '  '
  // An object would put fields that are named by whole numbers before all others.
  const marked = withNames(text, (name) => `${MARK}${name}`)
  const config = { ...JSON.parse(marked, keepNumber), [`${MARK}domain`]: domain }
  const printed = `${withNames(JSON.stringify(config, undefined, indentation), (name) => name.slice(MARK.length))}\n`
  return text.includes('\r\n') ? printed.replaceAll('\n', '\r\n') : printed
}

const MARK = 'field '

/** The same JSON text with other names for its fields. */
function withNames(text: string, change: (name: string) => string): string {
  return text.replace(/"([^"\\]*(?:\\.[^"\\]*)*)"(\s*:)?/g, (found, name: string, colon?: string) =>
    colon === undefined ? found : `"${change(name)}"${colon}`,
  )
}

/** Numbers stay as they are written: some have more digits than a program can hold. */
function keepNumber(_key: string, value: unknown, { source }: { source?: string } = {}): unknown {
  return typeof value === 'number' && source !== undefined ? rawJSON(source) : value
}

// Not yet among the types of the language.
const { rawJSON } = JSON as unknown as { rawJSON(source: string): unknown }
