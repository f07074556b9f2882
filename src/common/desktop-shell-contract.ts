/**
 * The desktop's own row in the host's configuration, and the settings of the same name. Tasks and the threshold of the
 * log are kept there too.
 */
export const DESKTOP_SETTINGS_NAMESPACE = 'desktop-shell'
