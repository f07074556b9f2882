/*
 * Tests in a real browser that letters typed between holdLetters and giveLetters reach the field
 * they are given to. They are dropped when another element has taken the focus meanwhile, or when
 * the field is for a password.
 */
import { expect, onTestFinished, test, vi } from 'vitest'
import { cdp, userEvent } from 'vitest/browser'
import { giveLetters, holdLetters } from './index.ts'

const letterHolders = () => document.querySelectorAll('[data-early-letters]')

test('what is typed before there is a field for it is written there, unless it was meant for another one', async () => {
  document.body.innerHTML = '<textarea id="message">Dear </textarea><input>'
  onTestFinished(() => document.body.replaceChildren())
  const message = document.querySelector('textarea')!
  const other = document.querySelector('input')!
  holdLetters()
  await userEvent.keyboard('Ada{Enter},')
  giveLetters(message)
  await userEvent.keyboard(' hello')
  // The held letters follow the text already there, the Enter leaves no line break, and " hello"
  // shows that the field now has the keyboard.
  expect(message.value).toBe('Dear Ada, hello')

  holdLetters()
  await userEvent.keyboard('se')
  other.focus()
  await userEvent.keyboard('cret')
  giveLetters(message)
  // "se" was held, but focusing the other field gave it "cret"; the message gets neither.
  expect(message.value).toBe('Dear Ada, hello')
  expect(letterHolders()).toHaveLength(0)

  holdLetters()
  await userEvent.keyboard('Ada')
  other.type = 'password'
  giveLetters(other)
  // "Ada" isn't added to "cret", yet the password field gets the focus and the holder goes.
  expect([other.value, document.activeElement, letterHolders().length]).toEqual(['cret', other, 0])
})

test('a word that is being composed moves when it is complete, and nowhere once something else has the keyboard', async () => {
  document.body.innerHTML = '<textarea></textarea><input>'
  onTestFinished(() => document.body.replaceChildren())
  const message = document.querySelector('textarea')!
  const other = document.querySelector('input')!
  const compose = (text: string) =>
    cdp().send('Input.imeSetComposition', { text, selectionStart: text.length, selectionEnd: text.length })
  holdLetters()
  await compose('fa huo')
  giveLetters(message)
  await compose('fa huo shi jian')
  // giveLetters was called in mid-word, so nothing moves until insertText completes the
  // composition.
  expect(message.value).toBe('')
  await cdp().send('Input.insertText', { text: '发货时间' })
  await vi.waitFor(() => expect(message.value).toBe('发货时间'))
  expect(document.activeElement).toBe(message)

  holdLetters()
  await compose('mi ma')
  giveLetters(message)
  other.focus()
  // Lets a late move happen first, if there were one, before checking that both fields are
  // unchanged.
  await new Promise((resolve) => setTimeout(resolve))
  expect([message.value, other.value, document.activeElement]).toEqual(['发货时间', '', other])
})
