import type { DesktopLocale } from '../common/native-texts.ts'

/** What one host generation wants from the native shell. */
export interface DesktopShellSpec {
  mode: 'compatibility' | 'advanced'
  width: number
  height: number
  minWidth: number
  minHeight: number
  /** The address that the window loads, with the launch token. */
  url: string
  productName: string
  windowTitle: string
  iconPath: string
  trayIcons: { templatePath: string; bluePath: string }
  readLocalePreference(): DesktopLocale | undefined
  readThemeSource(): unknown
  requestQuit(code: number): void
  requestModeChange(): Promise<void>
}
