/** The editor would fill the slot `desktop.visual-editor` once a site is opened. */
export function apply(): void {}
