import { expect, test } from 'vitest'
import { DocumentCalls } from './document-calls.ts'

const never = new AbortController().signal

test('one call works at a time, in the order of their coming, and a call given up lets the others by', async () => {
  const calls = new DocumentCalls()
  const order: string[] = []
  const gates = new Map(['a', 'b', 'c'].map((name) => [name, Promise.withResolvers<void>()]))
  const work = (name: string, signal = never) =>
    calls.run({}, signal, async ({ enter }) => {
      await enter()
      order.push(name)
      await gates.get(name)!.promise
      order.push(`${name} done`)
    })
  const first = work('a')
  const stop = new AbortController()
  const second = work('b', stop.signal)
  const third = work('c')
  stop.abort(new Error('No more.'))
  await expect(second).rejects.toThrow('No more.')
  expect(order).toEqual(['a'])
  gates.get('a')!.resolve()
  gates.get('c')!.resolve()
  await Promise.all([first, third])
  expect(order).toEqual(['a', 'a done', 'c', 'c done'])
})

test('no call waits or works without end', async () => {
  const calls = new DocumentCalls({ waitMs: 20, workMs: 40 })
  const work = () =>
    calls.run({}, never, async ({ enter, signal }) => {
      await enter()
      await new Promise((_resolve, reject) => signal.addEventListener('abort', () => reject(signal.reason)))
    })
  const [first, second] = await Promise.allSettled([work(), work()])
  expect(first).toMatchObject({ reason: { message: 'DOCUMENT_TIMEOUT: processing exceeded 0.04 seconds' } })
  expect(second).toMatchObject({ reason: { message: 'DOCUMENT_TIMEOUT: queue wait exceeded 5 minutes' } })
})
