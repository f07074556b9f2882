export const name = 'qz-bot'

/** Every profile loads the bot; this one brings no targets yet. */
export function apply(): void {}
