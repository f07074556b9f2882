/**
 * Gives the plugin its name; applying it does nothing.
 */
export const name = 'kvr-plugin-browser'

export function apply(): void {}
