export const name = 'kvr-plugin-velquarin-ui'

export function apply(): void {}
