/*
 * Lets a real browser judge a form whose parts have different languages, and reads what each field
 * then says. Hints come when a field is found wrong, and go on typing or on a click that may send
 * the form.
 */
import { expect, onTestFinished, test } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { translateFieldHints } from './field-hints.ts'

test('a field says what is wrong in the language around it, and nothing once it is right', async () => {
  const end = translateFieldHints()
  const { documentElement: root } = document
  const { lang } = root
  const form = document.body.appendChild(document.createElement('form'))
  onTestFinished(() => {
    end()
    form.nextElementSibling?.remove()
    form.remove()
    root.lang = lang
  })
  root.lang = 'de'
  form.innerHTML = `
    <input aria-label="name" required>
    <div lang="zh-CN"><input aria-label="mail" type="email" value="x"><input aria-label="day" type="number" max="31" value="40"></div>
    <input aria-label="own" value="x">`
  // As in a dialog, whose buttons stand in its foot.
  form.id = 'fields'
  form.insertAdjacentHTML('afterend', '<button form="fields">Send</button>')
  // A number field has the role spinbutton, not textbox, so `day` is looked up by its type further
  // down.
  const field = (name: string) => page.getByRole('textbox', { name }).element() as HTMLInputElement
  field('own').setCustomValidity('Taken')
  // Fires `invalid` on each wrong field before it answers, so the hints can be read right after
  // it.
  expect(form.checkValidity()).toBe(false)
  const said = () => [...form.querySelectorAll('input')].map(({ validationMessage }) => validationMessage)
  expect(said()).toEqual([
    'Bitte füllen Sie dieses Feld aus.',
    '请输入正确的邮箱地址。',
    '请输入不大于 31 的数字。',
    'Taken',
  ])
  await userEvent.type(field('name'), 'Ada')
  await userEvent.fill(field('mail'), 'ada@y.cn')
  expect(said().slice(0, 2)).toEqual(['', ''])

  // What nobody has typed is right at once, too.
  const sent = new Promise((resolve) => form.addEventListener('submit', resolve))
  form.addEventListener('submit', (event) => event.preventDefault())
  field('own').setCustomValidity('')
  // A value set by a script fires no `input`, so the old hint stays until the click on Send, which
  // finds the form through `button.form`.
  form.querySelector<HTMLInputElement>('[type=number]')!.value = '7'
  await userEvent.click(page.getByRole('button', { name: 'Send' }))
  await sent
})
