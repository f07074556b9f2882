import { expect, onTestFinished, test } from 'vitest'
import { userEvent } from 'vitest/browser'
import { giveLetters, holdLetters } from './index.ts'

test('what is typed before there is a field for it is written there, unless it was meant for another one', async () => {
  document.body.innerHTML = '<textarea id="message">Dear </textarea><input>'
  onTestFinished(() => document.body.replaceChildren())
  const message = document.querySelector('textarea')!
  const other = document.querySelector('input')!
  holdLetters()
  await userEvent.keyboard('Ada{Enter},')
  giveLetters(message)
  await userEvent.keyboard(' hello')
  expect(message.value).toBe('Dear Ada, hello')

  holdLetters()
  await userEvent.keyboard('se')
  other.focus()
  await userEvent.keyboard('cret')
  giveLetters(message)
  expect(message.value).toBe('Dear Ada, hello')
  expect(document.querySelectorAll('textarea')).toHaveLength(1)
})
