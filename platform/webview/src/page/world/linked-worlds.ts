export type Link = (kind: string, ...values: unknown[]) => unknown

/**
 * One end of the link between the page's own world and the runtime's. They share the document but no
 * objects: values cross as copies inside events, functions and promises as numbers. Any script of the page
 * can find out how to send such events, so only the page's end runs what it is told to. Sent to both as text, this may use
 * nothing but its arguments and what a page offers.
 */
export function linkWorlds(outgoing: string, incoming: string, end: 'page' | 'runtime'): Link {
  const functions = new Map<number, (...values: unknown[]) => unknown>()
  const promises = new Map<number, { resolve(value: unknown): void; reject(error: Error): void }>()
  let last = 0
  let returned: any

  const post = (detail: unknown) => dispatchEvent(new CustomEvent(outgoing, { detail }))
  const isPlain = (value: object) => [Object.prototype, null].includes(Object.getPrototypeOf(value))
  const pack = (value: any): any => {
    if (typeof value === 'function') {
      last += 1
      functions.set(last, value)
      return { kind: 'function', id: last }
    }
    if (value instanceof Promise) {
      last += 1
      const id = last
      value.then(
        (result) => post({ settle: id, value: pack(result) }),
        (error) => post({ settle: id, error: String(error?.message ?? error) }),
      )
      return { kind: 'promise', id }
    }
    if (Array.isArray(value)) return { kind: 'list', items: value.map(pack) }
    if (typeof value === 'object' && value !== null && isPlain(value))
      return { kind: 'record', fields: Object.entries(value).map(([name, field]) => [name, pack(field)]) }
    return { kind: 'value', value }
  }
  const unpack = (packed: any): any => {
    if (packed.kind === 'value') return packed.value
    if (packed.kind === 'list') return packed.items.map(unpack)
    if (packed.kind === 'record')
      return Object.fromEntries(packed.fields.map(([name, field]: any) => [name, unpack(field)]))
    if (packed.kind === 'promise') return new Promise((resolve, reject) => promises.set(packed.id, { resolve, reject }))
    return (...values: unknown[]) => ask({ call: packed.id, values: values.map(pack) })
  }
  // An event is delivered before `dispatchEvent` returns, so the answer is there at once.
  const ask = (detail: unknown) => {
    const before = returned
    returned = undefined
    post(detail)
    const answer = returned as any
    returned = before
    if (answer?.error !== undefined) throw new Error(answer.error)
    return answer ? unpack(answer.value) : undefined
  }

  addEventListener(incoming, (event) => {
    event.stopImmediatePropagation()
    const { detail } = event as CustomEvent
    if (detail.answer) {
      returned = detail.answer
    } else if (detail.settle !== undefined) {
      const promise = promises.get(detail.settle)
      promises.delete(detail.settle)
      if (detail.error === undefined) promise?.resolve(unpack(detail.value))
      else promise?.reject(new Error(detail.error))
    } else {
      let answer: unknown
      try {
        const values = detail.values.map(unpack)
        const run = functions.get(detail.call) ?? (end === 'page' && handlers[detail.call as string])
        if (!run) throw new Error('No such function')
        answer = { value: pack(run(...values)) }
      } catch (error) {
        answer = { error: String((error as Error)?.message ?? error) }
      }
      post({ answer })
    }
  })
  const handlers: Record<string, (...values: any[]) => unknown> = {
    expose: (name: string, api: unknown) => {
      const value = typeof api === 'object' ? Object.freeze(api) : api
      Object.defineProperty(globalThis, name, { value, enumerable: true })
    },
    // biome-ignore lint/security/noGlobalEval: the text is a function of the application's own bridge script
    run: (source: string, ...values: unknown[]) => void globalThis.eval(`(${source})`)(...values),
  }
  return (kind, ...values) => ask({ call: kind, values: values.map(pack) })
}
