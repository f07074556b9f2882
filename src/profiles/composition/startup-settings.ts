/*
 * Reads the shell mode and web port from a settings document and checks them. Text is parsed by
 * file extension, then the `kvr-desktop` section is taken out and each value validated, with
 * defaults for what is absent. The functions that return only the mode go through the same path,
 * so a bad port makes them throw as well.
 */
import { readFileSync } from 'node:fs'
import path from 'node:path'
import { resolveKvrHome } from '@kestrove-ai/kvr-home-paths'
import { messageOf } from '../../common/message-of.ts'
import { isRecord } from '../../common/records.ts'
import { isMissing } from '../../common/regular-file.ts'
import { parseYaml } from '../../common/yaml-document.ts'
import { DESKTOP_DEFAULT_WEB_PORT } from '../product-bundles.ts'

type DesktopShellMode = 'compatibility'

export interface DesktopStartupSettings {
  mode: DesktopShellMode
  port: number
}

export const DEFAULT_DESKTOP_SHELL_MODE = 'compatibility'

/** Old documents still ask for the advanced mode, which is the compatible one now. */
export function parseDesktopShellMode(
  value: unknown,
  defaultMode: string = DEFAULT_DESKTOP_SHELL_MODE,
): DesktopShellMode {
  // Only `undefined` takes the default; `null` is refused. The default passes through the same
  // check below.
  const mode = value === undefined ? defaultMode : value
  if (mode === 'compatibility' || mode === 'advanced') return 'compatibility'
  throw new Error('kvr-plugin-desktop: kvr-desktop.mode must be "compatibility" or "advanced"')
}

export function parseDesktopPort(value: unknown): number {
  if (value === undefined) return DESKTOP_DEFAULT_WEB_PORT
  // Nothing is converted: `'8080'` and `1.5` are refused, while 0 and 65535 are both allowed.
  if (Number.isInteger(value) && (value as number) >= 0 && (value as number) <= 65535) return value as number
  throw new Error('kvr-plugin-desktop: kvr-desktop.port must be an integer from 0 through 65535')
}

export function desktopStartupSettingsFromSettings(document: unknown, defaultMode?: string): DesktopStartupSettings {
  if (!isRecord(document)) {
    throw new Error('kvr-plugin-desktop: settings document must be a map of namespace sections')
  }
  // An absent section becomes an empty one, so both values take their defaults.
  const { 'kvr-desktop': section = {} } = document
  if (!isRecord(section)) throw new Error('kvr-plugin-desktop: kvr-desktop settings must be a map')
  return { mode: parseDesktopShellMode(section.mode, defaultMode), port: parseDesktopPort(section.port) }
}

export function desktopShellModeFromSettings(document: unknown, defaultMode?: string): DesktopShellMode {
  return desktopStartupSettingsFromSettings(document, defaultMode).mode
}

/** Reads the settings document that older versions kept for the whole home; none means the defaults. */
export function readDesktopStartupSettings(
  config: { path?: string } = {},
  defaultMode?: string,
): DesktopStartupSettings {
  const file = config.path ?? path.join(resolveKvrHome(), 'settings.yaml')
  let text: string
  try {
    text = readFileSync(file, 'utf8')
  } catch (error) {
    // Only a missing file means defaults. Any other read error goes to the caller, so an
    // unreadable document is not mistaken for none.
    if (!isMissing(error)) throw error
    return desktopStartupSettingsFromSettings({}, defaultMode)
  }
  return desktopStartupSettingsFromSettings(parseSettings(file, text), defaultMode)
}

export function readDesktopShellMode(config?: { path?: string }, defaultMode?: string): DesktopShellMode {
  return readDesktopStartupSettings(config, defaultMode).mode
}

function parseSettings(file: string, text: string): unknown {
  const refuse = (problem: string) => new Error(`kvr-plugin-desktop: invalid settings document at ${file}: ${problem}`)
  // Every path without a `.yml` or `.yaml` ending is read as JSON.
  if (!/\.ya?ml$/.test(file)) {
    try {
      // `JSON.parse` throws on empty text, so a blank file is turned into an empty document first.
      return text.trim() ? JSON.parse(text) : {}
    } catch {
      // The parser's message quotes the document, which may hold keys and passwords.
      throw refuse('it is not valid JSON')
    }
  }
  try {
    // A YAML document with no content gives no value, which counts as an empty map.
    return parseYaml(text) ?? {}
  } catch (error) {
    throw refuse(messageOf(error))
  }
}
