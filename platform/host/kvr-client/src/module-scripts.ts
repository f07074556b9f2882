import type { Plugin } from '@kestrove-ai/ravlin'

/** What the script of a page module hands over. */
interface ModuleScript {
  id: string
  factory: (require: (name: string) => unknown) => unknown
}

export type PageModule = Extract<Plugin, { apply: unknown }>

declare global {
  var __ModuleLoader__: { load: (script: ModuleScript) => void } | undefined
}

/**
 * Page modules are plain scripts that give themselves to `__ModuleLoader__`. They carry no copy of
 * the shared modules but ask for them by name.
 */
export function createModuleScripts(shared: Readonly<Record<string, unknown>>) {
  const handed = new Map<string, ModuleScript['factory']>()
  globalThis.__ModuleLoader__ = { load: ({ id, factory }) => void handed.set(id, factory) }

  return async function importModule({ name, url }: { name: string; url: string }): Promise<PageModule> {
    handed.delete(name)
    await runScript(url)
    const factory = handed.get(name)
    if (!factory) throw new Error(`${url} brought no module ${name}`)
    const exports = factory((wanted) => {
      if (!Object.hasOwn(shared, wanted)) throw new Error(`${name} asks for ${wanted}, which the page does not share`)
      return shared[wanted]
    }) as PageModule
    if (typeof exports?.apply !== 'function') throw new Error(`${name} has no apply`)
    return exports
  }
}

/** The index page names the first scripts itself, so that they are fetched while it is still being read. */
async function runScript(url: string): Promise<void> {
  const address = new URL(url, document.baseURI).href
  const waiting = [...document.scripts].find((element) => element.src === address)
  const script = waiting ?? Object.assign(document.createElement('script'), { src: address })
  const done = new Promise<void>((resolve, reject) => {
    script.addEventListener('load', () => resolve())
    script.addEventListener('error', () => reject(new Error(`cannot load ${url}`)))
  })
  if (!waiting) document.head.append(script)
  // Gone afterwards: another attempt is a new element.
  await done.finally(() => script.remove())
}
