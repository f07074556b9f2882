export const name = 'qz-bot-web-search'

export function apply(): void {}
