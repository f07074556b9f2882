/*
 * Works out the final patches that turn a composed profile into one the desktop can run. Every
 * decision is made on the rows as they stood beforehand, so one replacement does not see the
 * patches of another. A replaced host plugin is usually switched off under its own id, and the
 * desktop's counterpart is inserted under a new id with the old configuration. Mode and port are
 * settled first, because the web server and the shell row both need the port. A profile without
 * the rows the desktop depends on makes the whole call throw.
 */
import path from 'node:path'
import { type LoaderPatch, type LoaderRow, PROFILE_PATCH_FILENAME } from '@kestrove-ai/kvr-app-boot'
import { isJsExpr } from '@kestrove-ai/ravlin-plugin-loader'
import { defaultShellMode } from 'desktop-webview/constants'
import { DESKTOP_SETTINGS_NAMESPACE } from '../../common/desktop-shell-contract.ts'
import { isInsert, rowConfig, rowDisabledOnPlatform } from './loader-rows.ts'
import {
  DEFAULT_DESKTOP_SHELL_MODE,
  type DesktopStartupSettings,
  parseDesktopPort,
  parseDesktopShellMode,
  readDesktopStartupSettings,
} from './startup-settings.ts'

/** The composed top-level rows by id, as they are before the launcher changes them. */
type Rows = ReadonlyMap<string, LoaderRow>

/**
 * Carries the patches together with the mode and port they were built from, so the caller need not
 * read them back out of the rows.
 */
interface LauncherOverrides extends DesktopStartupSettings {
  patches: LoaderPatch[]
  settingsDocument: string
}

const DESKTOP_WEB_SERVER_ROW_ID = 'desktop-webserver'
const DESKTOP_WEB_SERVER_PACKAGE = 'kvr-plugin-desktop/webserver'

/** The host's own versions of what the page's desktop part brings itself, and what it builds on. */
const PRESENTATION_ROWS = {
  'ui-layout': '@kestrove-ai/kvr-client-ui-layout',
  'ui-workspace': '@kestrove-ai/kvr-client-ui-workspace',
  'ui-sidebar': '@kestrove-ai/kvr-client-ui-sidebar',
  'ui-conversation': '@kestrove-ai/kvr-client-ui-conversation',
}

/**
 * What the launcher decides whatever bundles and users say: the desktop's replacements of host
 * plugins, and the shell mode and web port of this start. These patches come last.
 */
export function launcherOverrides(start: {
  rows: Rows
  platform: NodeJS.Platform
  home: string
  profileDir: string
  usesPlatformDefaults: boolean
  /** The user's patches, in the order in which they apply. */
  userPatches: readonly LoaderPatch[]
  telemetryDisabled: string | undefined
  /**
   * Called once the settings row has passed its check but before the settings are read, so the
   * caller knows the path even if a later step throws.
   */
  onSettingsDocumentResolved?: (file: string) => void
}): LauncherOverrides {
  const { rows, platform } = start
  const patches = [...replacePluginManager(rows), ...replaceSubprocess(rows, platform)]
  if (rows.get('settings')?.name !== '@kestrove-ai/kvr-settings') {
    throw new Error('kvr-plugin-desktop: desktop profile must use @kestrove-ai/kvr-settings in the settings row')
  }
  const settingsDocument = path.join(start.profileDir, PROFILE_PATCH_FILENAME)
  start.onSettingsDocumentResolved?.(settingsDocument)

  const defaultMode = start.usesPlatformDefaults ? defaultShellMode(platform) : DEFAULT_DESKTOP_SHELL_MODE
  // The source is chosen for both values at once. If a user patch sets just the port, the mode
  // also comes from the composed row and settings.yaml is not consulted. The rows must already
  // include the user's patches for this to work.
  const settings = start.userPatches.some(setsStartup)
    ? startupSettingsOf(rowConfig(rows.get(DESKTOP_SETTINGS_NAMESPACE)), defaultMode)
    : readDesktopStartupSettings({ path: path.join(start.home, 'settings.yaml') }, defaultMode)

  patches.push(...replacePresentation(rows), ...replaceSessionTitles(rows))
  // Looked up after the presentation check, which therefore reports its error first when both are
  // wrong.
  const webServer = requiredRow(rows, 'webserver')
  if (platform === 'win32') patches.push(...replaceDirectoryPicker(rows), ...replacePwshSandbox(rows))
  patches.push(
    ...replaceWebServer(rows, webServer, settings.port),
    ...switchOffTelemetry(rows, start.telemetryDisabled),
    pinDesktopShell(rows, settings),
  )
  return { patches, settingsDocument, ...settings }
}

function setsStartup(patch: LoaderPatch): boolean {
  // An insert does not count, not even one that brings a row with this id; the settings must come
  // from an override.
  if (isInsert(patch) || patch.id !== DESKTOP_SETTINGS_NAMESPACE) return false
  const { mode, port } = rowConfig(patch)
  // Compared with undefined so that a port of 0 counts as set.
  return mode !== undefined || port !== undefined
}

function startupSettingsOf(config: Record<string, unknown>, defaultMode: string): DesktopStartupSettings {
  return { mode: parseDesktopShellMode(config.mode, defaultMode), port: parseDesktopPort(config.port) }
}

function replacePluginManager(rows: Rows): LoaderPatch[] {
  const row = rows.get('plugin-manager')
  // A package other than the host's is the profile's own decision and stays. Only the name is
  // compared here; the row's switch is not looked at.
  if (row?.name !== '@kestrove-ai/kvr-plugin-manager') return []
  return [
    { id: 'plugin-manager', disabled: true },
    insert({ id: 'desktop-plugin-manager', name: 'kvr-plugin-desktop/plugin-manager', config: rowConfig(row) }),
  ]
}

function replaceSubprocess(rows: Rows, platform: NodeJS.Platform): LoaderPatch[] {
  const row = rows.get('subprocess')
  const name = '@kestrove-ai/kvr-subprocess-local'
  // A row that is off on this platform gets no replacement, since the inserted one carries no
  // switch and would start what the profile had turned off.
  if (row?.name !== name || rowDisabledOnPlatform(row, platform)) return []
  return [
    { id: 'subprocess', name, disabled: true },
    insert({ id: 'desktop-subprocess', name: 'kvr-plugin-desktop/subprocess', config: rowConfig(row) }),
  ]
}

function replacePresentation(rows: Rows): LoaderPatch[] {
  // The page's desktop part relies on these exact packages, so a missing row and a foreign package
  // fail alike. The sidebar is checked but otherwise left as it is.
  for (const [id, name] of Object.entries(PRESENTATION_ROWS)) {
    if (rows.get(id)?.name === name) continue
    throw new Error(`kvr-plugin-desktop: desktop presentation must use ${name} in the ${id} row`)
  }
  return [
    { id: 'ui-layout', disabled: true },
    { id: 'ui-message-feedback', disabled: true },
    { id: 'ui-workspace', disabled: true },
    { id: 'ui-conversation', disabled: false },
  ]
}

/** The desktop's plugin always runs; the row's switch says only whether titles come by themselves. */
function replaceSessionTitles(rows: Rows): LoaderPatch[] {
  const row = rows.get('session-title-llm')
  if (row?.name !== '@kestrove-ai/kvr-session-title-first-prompt-llm') return []
  const { disabled } = row
  // No switch gives true, a plain true gives false, and an expression is negated as text. The
  // parentheses make the negation cover all of it: `!(process.platform === 'win32')` is true on
  // Linux, whereas without them it would compare false with 'win32'.
  const automaticEnabled = isJsExpr(disabled) ? { __jsExpr: `!(${disabled.__jsExpr})` } : disabled !== true
  return [
    { id: 'session-title-llm', disabled: true },
    insert({
      id: 'desktop-session-title',
      name: 'kvr-plugin-desktop/session-title',
      config: { ...rowConfig(row), automaticEnabled },
    }),
  ]
}

function replaceDirectoryPicker(rows: Rows): LoaderPatch[] {
  // Called for its error alone: without this row the launch stops here instead of patching a
  // picker that does not exist.
  requiredRow(rows, 'directory-picker')
  return [
    { id: 'directory-picker', name: '@kestrove-ai/kvr-host-directory-picker-auto', disabled: true },
    insert(
      { id: 'desktop-directory-picker-browse-host', name: '@kestrove-ai/kvr-host-directory-picker-browse' },
      { id: 'desktop-directory-picker-browse-surface', name: '@kestrove-ai/kvr-client-ui-directory-picker-browse' },
    ),
  ]
}

function replacePwshSandbox(rows: Rows): LoaderPatch[] {
  const row = rows.get('pwsh-sandbox')
  const name = '@kestrove-ai/kvr-pwsh-sandbox'
  // The platform is fixed because the caller comes here for Windows only.
  if (row?.name !== name || rowDisabledOnPlatform(row, 'win32')) return []
  // The new row keeps the old switch, expression included, and omits the key altogether when there
  // was none.
  return [
    { id: 'pwsh-sandbox', name, disabled: true },
    insert({
      id: 'desktop-windows-pwsh-sandbox',
      name: 'kvr-plugin-desktop/windows-pwsh-sandbox',
      ...(row.disabled !== undefined && { disabled: row.disabled }),
      config: rowConfig(row),
    }),
  ]
}

function replaceWebServer(rows: Rows, upstream: LoaderRow, port: number): LoaderPatch[] {
  const name = DESKTOP_WEB_SERVER_PACKAGE
  const pinned = (row: LoaderRow) => ({ ...withoutValues(rowConfig(row)), host: '127.0.0.1', port })
  // The profile already runs the desktop's server under the host's id, so that row is pinned and
  // no second server is added.
  if (upstream.name === name) return [{ id: 'webserver', name, disabled: false, config: pinned(upstream) }]
  if (typeof upstream.name !== 'string') {
    throw new Error('kvr-plugin-desktop: desktop profile webserver row has no package identity')
  }
  const own = rows.get(DESKTOP_WEB_SERVER_ROW_ID)
  // The id is reserved for the desktop's package; overriding a foreign row under it would give
  // that plugin the web server's settings.
  if (own && own.name !== name) {
    throw new Error('kvr-plugin-desktop: reserved desktop-webserver row has a conflicting package identity')
  }
  // The host's server goes off in both cases. An existing desktop row is overridden rather than
  // inserted again, which would make its id appear twice.
  return [
    { id: 'webserver', name: upstream.name, disabled: true },
    own
      ? { id: DESKTOP_WEB_SERVER_ROW_ID, name, disabled: false, config: pinned(own) }
      : insert({ id: DESKTOP_WEB_SERVER_ROW_ID, name, config: pinned({}) }),
  ]
}

/** An override adds to a row's configuration; what must not survive is taken back by name. */
function withoutValues(config: Record<string, unknown>): Record<string, undefined> {
  return Object.fromEntries(Object.keys(config).map((key) => [key, undefined]))
}

function switchOffTelemetry(rows: Rows, telemetryDisabled: string | undefined): LoaderPatch[] {
  // The first two go off whenever they are present; the session exporter needs a non-empty
  // telemetryDisabled.
  const ids = [
    'desktop-product-telemetry',
    'product-analytics',
    ...(telemetryDisabled ? ['session-telemetry-otel'] : []),
  ]
  // Rows that the profile lacks get no patch.
  return ids.filter((id) => rows.has(id)).map((id) => ({ id, disabled: true }))
}

/** The shell compares these values with its live settings to tell when a change needs a restart. */
function pinDesktopShell(rows: Rows, { mode, port }: DesktopStartupSettings): LoaderPatch {
  const config = rowConfig(requiredRow(rows, DESKTOP_SETTINGS_NAMESPACE))
  // The port is overwritten, but a mode already in the row stays: a row with 'advanced' keeps it
  // even when this start settled on 'compatibility'.
  return { id: DESKTOP_SETTINGS_NAMESPACE, disabled: false, config: { ...config, mode: config.mode ?? mode, port } }
}

function requiredRow(rows: Rows, id: string): LoaderRow {
  const row = rows.get(id)
  if (!row) throw new Error(`kvr-plugin-desktop: desktop profile has no ${id} row`)
  return row
}

function insert(...rows: LoaderRow[]): LoaderPatch {
  return { insert: rows }
}
