/** Adds a package's style sheet to the page, marked with its owner, and answers its remover. */
export function installStyles(plugin: string, name: string, css: string): () => void {
  if (typeof document === 'undefined') return () => undefined
  const style = document.createElement('style')
  style.dataset.plugin = plugin
  style.dataset.pluginCss = `${plugin}/${name}`
  style.textContent = css
  document.head.append(style)
  return () => style.remove()
}
