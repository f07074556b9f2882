import { PROFILE_TEMPLATES } from '@kestrove-ai/kvr-official-bundles'

/** This package, which the launcher composes itself: no profile lists it as a bundle. */
export const DESKTOP_PACKAGE_NAME = 'kvr-plugin-desktop'

export const VELQUARIN_PROVIDER_PACKAGE_NAME = 'kvr-plugin-velquarin-provider'
export const VELQUARIN_CAPABILITY_PACKAGE_NAME = 'kvr-plugin-velquarin-capability'
export const VELQUARIN_UI_PACKAGE_NAME = 'kvr-plugin-velquarin-ui'
export const BROWSER_PACKAGE_NAME = 'kvr-plugin-browser'
export const ASTRO_VISUAL_EDITOR_PACKAGE_NAME = 'kvr-plugin-astro-visual-editor'
export const KNOWLEDGE_PACKAGE_NAME = 'kvr-plugin-knowledge'
/** Ships with the product and stays off until a profile lists it. */
export const IMAGEGEN_PACKAGE_NAME = 'kvr-imagegen'

export const REMOTE_CONTROL_PACKAGE_NAME = 'kvr-plugin-velquarin-remote'
export const LEGACY_REMOTE_CONTROL_PACKAGE_NAME = '@farline/kvr-bridge-next'
export const LEGACY_REMOTE_CONTROL_ROW_ID = 'farline-bridge-next'

export const QZ_BOT_PACKAGE_NAME = '@velquarin/vlq-qz-bot'
export const LEGACY_QZ_BOT_PACKAGE_NAME = 'qz-bot'

/** What every profile carries, in this order and before the bundles of its own. */
export const DESKTOP_BASE_BUNDLES: readonly string[] = [
  ...webTemplateBundles(),
  VELQUARIN_PROVIDER_PACKAGE_NAME,
  VELQUARIN_CAPABILITY_PACKAGE_NAME,
  VELQUARIN_UI_PACKAGE_NAME,
  BROWSER_PACKAGE_NAME,
  ASTRO_VISUAL_EDITOR_PACKAGE_NAME,
  KNOWLEDGE_PACKAGE_NAME,
  QZ_BOT_PACKAGE_NAME,
]

export const DESKTOP_DEFAULT_WEB_PORT = 43120

function webTemplateBundles(): readonly string[] {
  const template = PROFILE_TEMPLATES.web
  if (!template) throw new Error('kvr-plugin-desktop: installed kvr-official-bundles has no web profile template')
  return template.bundles
}
