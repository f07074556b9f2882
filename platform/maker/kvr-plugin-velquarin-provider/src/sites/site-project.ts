/** The name of a new project is the name of its folder too, on every system. */
export const VELQUARIN_LOCAL_PROJECT_NAME_ERROR =
  '项目名称需为 1 至 80 个字符，不能包含 / \\ : * ? " < > | 或控制字符，首尾不能是空格或点，也不能使用 con、nul 等系统保留名称。'

const MAX_NAME_LENGTH = 80
const FORBIDDEN_IN_NAMES = /[\x00-\x1f\x7f/\\:*?"<>|]/
/** Whatever follows a dot, Windows takes these for devices. */
const DEVICE_NAME = /^(?:con|prn|aux|nul|com[1-9]|lpt[1-9])(?:\.|$)/i

export function validVelquarinLocalProjectName(name: string): boolean {
  return (
    name.length > 0 &&
    name.length <= MAX_NAME_LENGTH &&
    name === name.trim() &&
    !name.startsWith('.') &&
    !name.endsWith('.') &&
    !FORBIDDEN_IN_NAMES.test(name) &&
    !DEVICE_NAME.test(name)
  )
}

/** What a new site starts with, in the words of its template. */
export interface SiteProjectSettings {
  API_KEY: string
  render_mode: string
  MEMBER_CENTER: 0 | 1
  REGISTRATION: 0 | 1
  PERSONAL_CENTER: 0 | 1
  CART: 0 | 1
  cart_mode: string
  paypal_client_id: string
}

export const DEFAULT_SITE_PROJECT_SETTINGS: Readonly<SiteProjectSettings> = Object.freeze({
  API_KEY: '',
  render_mode: 'static',
  MEMBER_CENTER: 0,
  REGISTRATION: 0,
  PERSONAL_CENTER: 0,
  CART: 0,
  cart_mode: '',
  paypal_client_id: '',
})

const SETTING_NAMES = Object.keys(DEFAULT_SITE_PROJECT_SETTINGS) as (keyof SiteProjectSettings)[]
const MAX_SETTING_LENGTH = 256

/** Nothing but settings, none of them missing. */
export function isSiteProjectSettings(value: unknown): value is SiteProjectSettings {
  return (
    typeof value === 'object' &&
    value !== null &&
    Object.keys(value).length === SETTING_NAMES.length &&
    SETTING_NAMES.every((name) => Object.hasOwn(value, name) && isSetting(name, (value as SiteProjectSettings)[name]))
  )
}

/** Always in the same order, so that equal settings have equal JSON texts. What is missing or unusable has its default. */
export function normalizeSiteProjectSettings(value: Partial<SiteProjectSettings> = {}): SiteProjectSettings {
  const settings = SETTING_NAMES.map((name) => {
    const setting = value[name]
    if (!isSetting(name, setting)) return [name, DEFAULT_SITE_PROJECT_SETTINGS[name]]
    return [name, typeof setting === 'string' ? setting.trim() : setting]
  })
  return Object.fromEntries(settings)
}

/** A site may start without a key. */
export function validSiteProjectApiKey(key: string): boolean {
  return key.length <= MAX_SETTING_LENGTH && /^[\x21-\x7e]*$/.test(key.trim())
}

function isSetting(name: keyof SiteProjectSettings, value: unknown): boolean {
  if (typeof DEFAULT_SITE_PROJECT_SETTINGS[name] === 'number') return value === 0 || value === 1
  return typeof value === 'string' && value.length <= MAX_SETTING_LENGTH && (name !== 'render_mode' || value !== '')
}
