import type { Plugin } from '@kestrove-ai/ravlin'
import { MODULES_MARK } from './modules-mark.ts'

/** What the script of a page module hands over. */
interface ModuleScript {
  id: string
  factory: (require: Require) => unknown
}

interface Require {
  /** What the page shares, or a part that came with the package's script. */
  (name: string): unknown
  /** A part that has a file of its own: `<package>/later/x.js` lies in `later/`, beside the package's script. */
  later: (name: string) => Promise<unknown>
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
  /** Handed over by the script with all first modules, and not asked for yet. */
  const first = new Set<string>()
  const begins = document.querySelector<HTMLScriptElement>(`script[${MODULES_MARK}]`)
  // Without it, or after a mistake in one of them, each module is fetched by itself.
  const begun = begins && loaded(begins).catch(() => undefined)

  globalThis.__ModuleLoader__ = {
    load({ id, factory }) {
      if (begins && document.currentScript === begins) {
        // Of two that use one name, only their own scripts tell which is whose.
        if (handed.has(id)) first.delete(id)
        else first.add(id)
      }
      handed.set(id, factory)
    },
  }

  async function factoryOf(id: string, url: string): Promise<ModuleScript['factory']> {
    await begun
    if (!first.delete(id)) {
      handed.delete(id)
      await runScript(url)
    }
    const factory = handed.get(id)
    if (!factory) throw new Error(`${url} brought no module ${id}`)
    return factory
  }

  return async function importModule({ name, url }: { name: string; url: string }): Promise<PageModule> {
    /** What runs of the package's own parts. Their names say what they hold, so none is ever fetched again. */
    const parts = new Map<string, unknown>()
    const run = (part: string) => {
      if (!parts.has(part)) parts.set(part, handed.get(part)!(require))
      return parts.get(part)
    }
    const require: Require = Object.assign(
      (wanted: string) => {
        if (Object.hasOwn(shared, wanted)) return shared[wanted]
        if (wanted.startsWith(`${name}/`) && handed.has(wanted)) return run(wanted)
        throw new Error(`${name} asks for ${wanted}, which the page does not share`)
      },
      {
        later: async (part: string) => {
          const file = new URL(part.slice(name.length + 1), new URL(url, document.baseURI))
          if (!handed.has(part)) await runScript(file.href)
          return run(part)
        },
      },
    )
    const exports = (await factoryOf(name, url))(require) as PageModule
    if (typeof exports?.apply !== 'function') throw new Error(`${name} has no apply`)
    return exports
  }
}

/**
 * Where in a module's own script an error was thrown, as a file with its line. The first modules come in one script
 * together, whose lines would say nothing to who wrote one of them.
 */
export async function placeInScript(url: string, error: Error): Promise<string | undefined> {
  const own = new URL(url, document.baseURI).href
  const together = document.querySelector<HTMLScriptElement>(`script[${MODULES_MARK}]`)?.src
  const frames = [...(error.stack ?? '').matchAll(/(https?:\/\/\S+?):(\d+):\d+/g)]
  const [text, before = ''] = frames.some(([, file]) => file === together) ? await scriptWithin(own, together!) : []
  const first = before.split('\n').length - 1
  const last = first + (text?.split('\n').length ?? 0)
  for (const [, file, number] of frames) {
    const line = Number(number)
    if (file === own) return `${fileName(own)}:${line}`
    if (file === together && line > first && line <= last) return `${fileName(own)}:${line - first}`
  }
}

/** A module's script, and what stands before it in the one with all of them. */
async function scriptWithin(own: string, together: string): Promise<string[]> {
  const [text, all] = await Promise.all([own, together].map(async (address) => (await fetch(address)).text()))
  return [text!, all!.slice(0, all!.indexOf(text!))]
}

const fileName = (address: string) => address.slice(address.lastIndexOf('/') + 1)

async function runScript(url: string): Promise<void> {
  const address = new URL(url, document.baseURI).href
  const waiting = [...document.scripts].find((element) => element.src === address)
  const script = waiting ?? Object.assign(document.createElement('script'), { src: address })
  const done = loaded(script, url)
  let mistake: string | undefined
  const noteMistake = ({ filename, lineno, message }: ErrorEvent) => {
    if (filename === address) mistake = `${message} (${fileName(address)}:${lineno})`
  }
  window.addEventListener('error', noteMistake)
  if (!waiting) document.head.append(script)
  // Gone afterwards: another attempt is a new element.
  await done.finally(() => {
    window.removeEventListener('error', noteMistake)
    script.remove()
  })
  if (mistake) throw new Error(mistake)
}

function loaded(script: HTMLScriptElement, url = script.src): Promise<void> {
  return new Promise((resolve, reject) => {
    script.addEventListener('load', () => resolve())
    script.addEventListener('error', () => reject(new Error(`cannot load ${url}`)))
  })
}
