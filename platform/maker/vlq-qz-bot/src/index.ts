export const name = 'qz-bot'

export function apply(): void {}
