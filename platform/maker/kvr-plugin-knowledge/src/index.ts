/**
 * Names the plugin; its `apply` has no effect.
 */
export const name = 'kvr-plugin-knowledge'

export function apply(): void {}
