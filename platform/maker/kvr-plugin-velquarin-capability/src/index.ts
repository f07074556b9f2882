/**
 * Carries a plugin name; nothing happens on `apply`.
 */
export const name = 'kvr-plugin-velquarin-capability'

export function apply(): void {}
