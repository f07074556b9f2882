/** The product brings attachments of its own. */
export function apply(): void {}
