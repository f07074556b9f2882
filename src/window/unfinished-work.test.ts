import type { MessageBoxOptions } from 'desktop-webview'
import { app } from 'desktop-webview'
import { expect, test, vi } from 'vitest'
import { UnfinishedWork } from './unfinished-work.ts'

function workWith(answer: string) {
  const asked: MessageBoxOptions[] = []
  const logged: string[] = []
  vi.spyOn(app, 'hasDisplay', 'get').mockReturnValue(true)
  const work = new UnfinishedWork({
    window: () => undefined,
    locale: () => 'en',
    logError: (text) => void logged.push(text),
    ask: async (box) => {
      asked.push(box)
      return { response: box.buttons.indexOf(answer) }
    },
  })
  return { work, asked, logged }
}

test('the user is asked before what isn’t finished ends, and only then', async () => {
  const { work, asked, logged } = workWith('Cancel')
  expect(await work.mayInterrupt('restart')).toBe(true)
  const releases = [
    work.register(async (by) => (by === 'quit' ? ['“Tea” is being saved.'] : [])),
    // One that fails, or never answers, is no reason to stay or to say nothing.
    work.register(() => {
      throw new Error('broken')
    }),
    work.register(() => new Promise(() => undefined)),
  ]
  for (const by of ['sign-out', 'switch-organisation'] as const) expect(await work.mayInterrupt(by)).toBe(true)
  const quitting = work.mayInterrupt('quit')
  expect(await work.mayInterrupt('quit')).toBe(false)
  expect(await quitting).toBe(false)
  expect(asked.map(({ message, detail }) => [message, detail])).toEqual([
    ['Quit Velquarin now?', 'This isn’t finished yet:\n• “Tea” is being saved.'],
  ])
  expect(logged.join()).toContain('broken')
  for (const release of releases) release()
  expect(await work.mayInterrupt('quit')).toBe(true)
})

test('a user who wants to quit all the same is asked once', async () => {
  const { work, asked } = workWith('Quit Anyway')
  work.register(() => ['An answer is being written.'])
  expect([await work.mayInterrupt('quit'), await work.mayInterrupt('quit')]).toEqual([true, true])
  expect(asked).toHaveLength(1)
})
