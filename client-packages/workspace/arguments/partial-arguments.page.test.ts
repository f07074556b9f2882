import { expect, test } from 'vitest'
import { PartialArguments } from './partial-arguments.ts'

/** Reads everything after each fragment, as somebody does who shows a call that is being written. */
function stream(...fragments: string[]) {
  const view = new PartialArguments()
  const seen = fragments.map((fragment) => {
    view.append(fragment)
    return { text: view.text('a'), complete: view.complete('a'), value: view.value('a') }
  })
  return { view, seen, last: seen.at(-1)! }
}

test('however a text is cut, its fields are those of the whole', () => {
  const whole = {
    a: 'x\\ "quoted" \n\u00e9 \ud83d\ude00 }]',
    'b\u0001"': '',
    c: { deep: ['}', '\\"', { e: 1 }], f: null },
    d: [[], {}, '"'],
    n: -1.5e3,
    t: true,
    z: '\\',
  }
  const texts = [JSON.stringify(whole), JSON.stringify(whole, null, 2).replaceAll('é', '\\u00E9')]
  for (const text of texts) {
    for (let size = 1; size < 12; size += 1) {
      const view = new PartialArguments()
      for (let at = 0; at < text.length; at += size) {
        view.append(text.slice(at, at + size))
        for (const key of view.keys()) {
          const expected = whole[key as keyof typeof whole]
          if (typeof expected === 'string') {
            expect(expected.startsWith(view.text(key)!)).toBe(true)
            expect(view.stringLength(key)).toBe(view.text(key)!.length)
            expect(view.textPrefix(key, 3)).toBe(view.text(key)!.slice(0, 3))
          } else if (view.complete(key)) expect(view.value(key)).toEqual(expected)
          else expect(view.value(key)).toBeUndefined()
        }
      }
      expect([view.invalid, view.closed(), [...view.keys()]]).toEqual([false, true, Object.keys(whole)])
      const read = view.keys().map((key) => [key, view.text(key) ?? view.value(key)])
      expect(Object.fromEntries(read)).toEqual(whole)
    }
  }
})

test.each<[string[], { text?: string; value?: unknown; complete: boolean; invalid?: boolean; closed?: boolean }]>([
  [['{"a":"x\\'], { text: 'x', complete: false }],
  [['{"a":"\\u00', 'e9"}'], { text: 'é', complete: true, closed: true }],
  [['{"a":"\\u00zz"}'], { text: '', complete: false, invalid: true, closed: true }],
  [['{"a":"x\ny"}'], { text: 'x', complete: false, invalid: true, closed: true }],
  [['{"a":"b\\\\', '"'], { text: 'b\\', complete: true }],
  [['{"a":"b\\', '""'], { text: 'b"', complete: true }],
  [['{"a":12'], { complete: false }],
  [['{"a":12', ' '], { value: 12, complete: true }],
  [['{"a":1,"a":2}'], { value: 2, complete: true, closed: true }],
  [['{"a":1,}'], { value: 1, complete: true, invalid: true, closed: true }],
  [['{"a":1}x'], { value: 1, complete: true, invalid: true, closed: true }],
  [['{"a":[1}'], { complete: false, invalid: true, closed: true }],
  [['{"a":nul}'], { complete: false, invalid: true, closed: true }],
  [['{"\\u0061":true}'], { value: true, complete: true, closed: true }],
  [['{"a\n":1}'], { complete: false, invalid: true, closed: true }],
  [['[1]'], { complete: false, invalid: true, closed: true }],
])('%j', (fragments, { invalid = false, closed = false, complete, ...expected }) => {
  const { view, last } = stream(...fragments)
  expect({ text: last.text, value: last.value }).toEqual({ text: undefined, value: undefined, ...expected })
  // Whether a value is sound is known once it has been read.
  expect([view.complete('a'), view.invalid, view.closed()]).toEqual([complete, invalid, closed])
})

test('a watcher hears of the changes that it asked about', () => {
  const view = new PartialArguments()
  view.append('{"a":"')
  expect(view.refresh()).toBe(false)
  const ask = () => [view.has('b'), view.stringLength('a', { step: 10 }), view.stringExceeds('a', 15)]
  expect(ask()).toEqual([false, 0, false])
  const write = (text: string) => {
    view.append(text)
    return view.refresh()
  }
  expect([write('0123456789'), write('x'), write('y'), write('zzzz'), write('"'), write(',"b":')]).toEqual([
    true,
    true,
    false,
    true,
    false,
    false,
  ])
  expect(write('"')).toBe(true)

  const whole = '{"a":"0123456789xyzzzz","b":"c"}'
  const other = view.settle(`${whole} `)
  expect([other === view, other.text('b'), other.refresh()]).toEqual([false, 'c', false])
  view.text('b')
  view.append('c"}')
  const settled = view.settle(whole)
  expect([settled === view, settled.refresh(), settled.refresh(), settled.text('b')]).toEqual([true, true, false, 'c'])
  expect(() => settled.append('x')).toThrow('PartialArguments: cannot append to a sealed view')
})

test('what was parsed already answers the same questions', () => {
  const view = PartialArguments.fromObject({ a: 'text', b: [1] })
  expect([view.keys(), view.text('a'), view.value('a'), view.value('b'), view.complete('c')]).toEqual([
    ['a', 'b'],
    'text',
    undefined,
    [1],
    false,
  ])
  for (const none of [null, [1], 'x'])
    expect([PartialArguments.fromObject(none).keys(), PartialArguments.EMPTY.closed()]).toEqual([[], true])
})
