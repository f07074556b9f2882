import { installStyles } from '@kestrove-ai/kvr-client-ui-primitives'

/** For a package that the bundle brings itself: its styles are there from the first evaluation on, once. */
export function addStylesOnce(plugin: string, name: string, css: string): void {
  if (typeof document === 'undefined') return
  if (!document.querySelector(`style[data-plugin-css="${plugin}/${name}"]`)) installStyles(plugin, name, css)
}
