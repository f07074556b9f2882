/** The bundles that a new profile of each kind lists. */
export const PROFILE_TEMPLATES: Record<string, { bundles: readonly string[] }> = {
  web: { bundles: ['@kestrove-ai/kvr-base', '@kestrove-ai/kvr-web-app'] },
}
