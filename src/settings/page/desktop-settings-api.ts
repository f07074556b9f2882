/*
 * Gives the settings page one method for each thing it can ask of the desktop, and checks the
 * answers before the page sees them. A method goes through `read` or `send` to `ask`, which makes
 * the request, turns a bad status or a body that isn't JSON into an error, and hands the rest to a
 * parser. The parsers either throw or return a value built from the known fields, so a broken
 * answer reaches the caller as a rejected promise. No state is kept between calls.
 */
import { hasExactKeys, isRecord } from '../../common/records.ts'
import type { DesktopMarketProvider } from '../../profiles/composition/market-provider-contract.ts'
import { isMarketProvider } from '../../profiles/composition/market-provider-contract.ts'
import type {
  DesktopRestartAcceptance,
  DesktopSettingsProfile,
  DesktopSettingsView,
} from '../desktop-settings-contract.ts'
import {
  DESKTOP_MARKET_SELECT_PATH,
  DESKTOP_PROFILE_CREATE_PATH,
  DESKTOP_PROFILE_DELETE_PATH,
  DESKTOP_PROFILE_SELECT_PATH,
  DESKTOP_SETTINGS_PATH,
  DESKTOP_TERMINAL_OPEN_PATH,
} from '../desktop-settings-contract.ts'
import { DESKTOP_GLOBAL_MEMORY_PATH, isGlobalMemoryTooLong } from '../global-memory-contract.ts'

export const desktopSettingsPaths = Object.freeze({
  settings: DESKTOP_SETTINGS_PATH,
  profileCreate: DESKTOP_PROFILE_CREATE_PATH,
  profileSelect: DESKTOP_PROFILE_SELECT_PATH,
  profileDelete: DESKTOP_PROFILE_DELETE_PATH,
  marketSelect: DESKTOP_MARKET_SELECT_PATH,
  terminalOpen: DESKTOP_TERMINAL_OPEN_PATH,
  globalMemory: DESKTOP_GLOBAL_MEMORY_PATH,
})

/**
 * Just the parts of a response that `ask` uses, so a caller can supply its own transport without
 * building a full `Response`.
 */
type Request = (path: string, options: RequestInit) => Promise<Pick<Response, 'ok' | 'status' | 'json'>>

export type DesktopSettingsApi = ReturnType<typeof createDesktopSettingsApi>

/** What the page asks of the desktop's settings. Answers that break the rules are failures. */
export function createDesktopSettingsApi(fetcher: Request = (path, options) => fetch(path, options)) {
  async function ask<T>(path: string, options: RequestInit, parse: (answer: unknown) => T): Promise<T> {
    // With `redirect: 'error'` a redirect rejects instead of being followed. The options come
    // last, so a request could replace these defaults; `read` and `send` don't.
    const response = await fetcher(path, { credentials: 'same-origin', redirect: 'error', ...options })
    if (!response.ok) throw new Error(`kvr-plugin-desktop: Desktop settings request failed (${response.status})`)
    let answer: unknown
    try {
      answer = await response.json()
    } catch {
      throw new Error('kvr-plugin-desktop: Desktop settings response was not JSON')
    }
    // Outside the `try` on purpose: a parser's own error must keep its message and not turn into
    // the one about JSON.
    return parse(answer)
  }
  const read = <T>(path: string, parse: (answer: unknown) => T) =>
    ask(path, { method: 'GET', cache: 'no-store', headers: { Accept: 'application/json' } }, parse)
  const send = <T>(method: 'POST' | 'PUT', path: string, body: object, parse: (answer: unknown) => T) => {
    const headers = { Accept: 'application/json', 'Content-Type': 'application/json' }
    return ask(path, { method, headers, body: JSON.stringify(body) }, parse)
  }

  const paths = desktopSettingsPaths
  return Object.freeze({
    read: () => read(paths.settings, parseDesktopSettingsView),
    createProfile: (name: string) => send('POST', paths.profileCreate, { name }, parseDesktopSettingsView),
    /** The application restarts by itself when the answer says so. */
    selectProfile: (name: string) => send('POST', paths.profileSelect, { name }, parseDesktopRestartAcceptance),
    deleteProfile: (name: string) => send('POST', paths.profileDelete, { name }, parseDesktopSettingsView),
    selectMarket: (provider: DesktopMarketProvider) =>
      send('POST', paths.marketSelect, { provider }, parseDesktopRestartAcceptance),
    // The empty object still goes out as a JSON body, `{}`, with the same headers as the other
    // posts.
    openTerminal: () => send('POST', paths.terminalOpen, {}, parseDesktopActionAcceptance),
    readGlobalMemory: () => read(paths.globalMemory, parseGlobalMemoryContent),
    writeGlobalMemory: (content: string) => send('PUT', paths.globalMemory, { content }, parseDesktopActionAcceptance),
  })
}

const MAX_PROFILES = 256
const MAX_PROFILE_NAME_LENGTH = 255

export function parseDesktopSettingsView(value: unknown): DesktopSettingsView {
  // A value that isn't a record becomes `{}`, whose fields are undefined, so null or a list fails
  // the checks below instead of throwing a TypeError here.
  const { current, profiles, market } = isRecord(value) ? value : {}
  if (
    !isProfileName(current) ||
    !Array.isArray(profiles) ||
    profiles.length > MAX_PROFILES ||
    !isRecord(market) ||
    !isMarketProvider(market.requested) ||
    !isMarketProvider(market.effective) ||
    typeof market.legacyDefaulted !== 'boolean'
  ) {
    throw new Error('kvr-plugin-desktop: invalid Desktop settings response')
  }
  const { requested, effective, legacyDefaulted } = market
  // Runs after the length check, so at most `MAX_PROFILES` entries are parsed. One bad profile
  // fails the whole answer.
  const parsed = profiles.map(parseProfile)
  // Names must be unique: 'a' and 'a' make a set of 1 for 2 profiles, and 1 < 2 throws. An empty
  // list gives 0 and 0 and passes.
  if (new Set(parsed.map(({ name }) => name)).size < parsed.length) {
    throw new Error('kvr-plugin-desktop: duplicate profile in settings response')
  }
  // Built field by field, so anything else the answer carried is dropped. The list and the market
  // are frozen separately because `Object.freeze` isn't deep.
  return Object.freeze({
    current,
    profiles: Object.freeze(parsed),
    market: Object.freeze({ requested, effective, legacyDefaulted }),
  })
}

function parseProfile(value: unknown): DesktopSettingsProfile {
  const { name, exists, webCapable, selectable, deletable } = isRecord(value) ? value : {}
  if (
    !isProfileName(name) ||
    typeof exists !== 'boolean' ||
    typeof webCapable !== 'boolean' ||
    typeof selectable !== 'boolean' ||
    typeof deletable !== 'boolean'
  ) {
    throw new Error('kvr-plugin-desktop: invalid profile settings response')
  }
  return Object.freeze({ name, exists, webCapable, selectable, deletable })
}

/**
 * Extra fields are tolerated here but not passed on. `accepted` must be exactly true: a refusal in
 * the body is an error, not a result.
 */
export function parseDesktopRestartAcceptance(value: unknown): DesktopRestartAcceptance {
  if (!isRecord(value) || value.accepted !== true || typeof value.restartRequired !== 'boolean') {
    throw new Error('kvr-plugin-desktop: invalid Desktop restart response')
  }
  return Object.freeze({ accepted: true, restartRequired: value.restartRequired })
}

/**
 * Stricter than the restart answer: any key besides `accepted` is an error. Success has nothing to
 * report, so it returns nothing.
 */
export function parseDesktopActionAcceptance(value: unknown): void {
  if (!hasExactKeys(value, ['accepted']) || value.accepted !== true) {
    throw new Error('kvr-plugin-desktop: invalid Desktop action response')
  }
}

function parseGlobalMemoryContent(value: unknown): string {
  if (!isRecord(value) || typeof value.content !== 'string' || isGlobalMemoryTooLong(value.content)) {
    throw new Error('kvr-plugin-desktop: invalid global memory response')
  }
  return value.content
}

/**
 * Length counts UTF-16 units, so a character outside the basic plane counts as two. Spaces are not
 * trimmed: ' a ' is a name of 3.
 */
function isProfileName(value: unknown): value is string {
  return typeof value === 'string' && value !== '' && value.length <= MAX_PROFILE_NAME_LENGTH
}
