/*
 * Draws the request cards in a real page and checks when a click, a key or a filled-in form may
 * reach the answer callback. The approval tests go through both gates of the permission card: the
 * clock that Requests keeps, and the marks that must have been in sight. The question test follows
 * an answer through local storage, from one card to the next and past a failed sending.
 */
import type { UserRequest } from '@kestrove-ai/kvr-session'
import { expect, onTestFinished, test, vi } from 'vitest'
import { userEvent } from 'vitest/browser'
import { draw, soon, wear } from '../test-page.tsx'
import { styles } from '../timeline/timeline.tsx'
import { Requests } from './request-cards.tsx'

/**
 * The reason ends with the detail, and covers is no site, so the card cuts the command out of the
 * reason and has all three buttons.
 */
const approval: UserRequest = {
  id: 'r',
  kind: 'approval',
  toolName: 'bash',
  displayReason: { en: 'Run in /srv: rm -r ./dist && npm run build' },
  detail: 'rm -r ./dist && npm run build',
  covers: { kind: 'run', name: 'rm -r ./dist && npm run build', folder: '/srv' },
}

test('nothing is allowed by a click or a key that was meant for something else', async () => {
  const answer = vi.fn(async () => {})
  // A clock set by hand: the steadiness of the cards is measured with performance.now, so the test
  // needs no real waiting for it.
  let now = performance.now()
  const clock = vi.spyOn(performance, 'now').mockImplementation(() => now)
  onTestFinished(() => clock.mockRestore())
  const { place, again } = draw(<Requests requests={[approval]} answer={answer} />)
  // No space after the colon: the command is cut from the reason and follows as the text of the
  // next element.
  expect(place.textContent).toContain('Run in /srv:rm -r ./dist && npm run build')
  expect(place.contains(document.activeElement)).toBe(false)
  const [allow, , reject] = place.querySelectorAll('button')
  await soon(() => expect(allow!.disabled).toBe(false))
  // A detail of 0 would count as a key and pass without a look at the clock.
  const click = () => allow!.dispatchEvent(new MouseEvent('click', { detail: 1, bubbles: true }))
  // Clicks at 0, 200, 400 and 600 ms. The last would pass the limit of 500 if measured from the
  // drawing, but each refused click starts the time anew, so it is only 200 after the one before.
  for (let quick = 0; quick < 4; quick += 1) {
    click()
    now += 200
  }
  expect(answer).not.toHaveBeenCalled()

  // Now it is 1400, which is 800 after the last refused click at 600.
  now += 600
  click()
  expect(answer).toHaveBeenCalledExactlyOnceWith('r', { kind: 'approval', decision: 'allowed-once' })
  // The next card has come to where the first one was.
  answer.mockClear()
  // Another id starts the time anew and also mounts a new card, which is why the old reject button
  // is gone below.
  again(<Requests requests={[{ ...approval, id: 's' }]} answer={answer} />)
  place.querySelector('button')!.dispatchEvent(new MouseEvent('click', { detail: 2, bubbles: true }))
  expect(answer).not.toHaveBeenCalled()
  expect(reject!.isConnected).toBe(false)
  await userEvent.click(place.querySelector('button:last-of-type')!)
  expect(answer).toHaveBeenCalledExactlyOnceWith('s', { kind: 'approval', decision: 'rejected' })
})

test('a long command is allowed only when its end has been in sight, and for the conversation only what is named', async () => {
  wear(styles.requests)
  const lines = Array.from({ length: 200 }, (_, index) => `echo ${index}`)
  const long = { ...approval, covers: undefined, detail: lines.join('\n') }
  const { place } = draw(<Requests requests={[long]} answer={vi.fn()} />)
  const buttons = () => [...place.querySelectorAll('button')].map(({ disabled }) => disabled)
  // Longer than the 500 ms of steadiness, to show that time alone does not enable the button while
  // the end is out of sight.
  await new Promise((resolve) => setTimeout(resolve, 600))
  expect(buttons()).toEqual([true, false])
  place.querySelector('pre')!.scrollTo(0, 1e6)
  await soon(() => expect(buttons()).toEqual([false, false]))
})

test('an answer that did not arrive is told, and can be given again', async () => {
  const answer = vi.fn(async () => {
    throw new Error('The agent cannot be reached.')
  })
  const { place } = draw(<Requests requests={[approval]} answer={answer} />)
  const reject = place.querySelector('button:last-of-type')!
  await userEvent.click(reject)
  await soon(() => expect(place.querySelector('[role=alert]')!.textContent).toContain('cannot be reached'))
  // The same element is clicked again: a failure leaves the card mounted.
  await userEvent.click(reject)
  expect(answer).toHaveBeenCalledTimes(2)
})

test('questions take options and words of one’s own, which are there again after a look elsewhere or a restart', async () => {
  const options = [{ label: 'One' }, { label: 'Two' }]
  const request: UserRequest = {
    id: 'q',
    callId: 'call',
    kind: 'question',
    questions: [
      { id: '1', text: 'Which?', options },
      { id: '2', text: 'Which ones?', options, multiple: true },
      { id: '3', text: 'What?', options: [] },
    ],
  }
  const answer = vi.fn(async () => {})
  const first = draw(<Requests requests={[request]} answer={answer} />)
  const submit = (place: HTMLElement) => place.querySelector('[type=submit]')!
  expect(submit(first.place).matches(':disabled')).toBe(true)
  // The fields in order: two radios and a text for the first question, two checkboxes and a text
  // for the second, one text for the third. Taken are 0, 2, 4 and 5.
  const [one, , other, , two, more] = first.place.querySelectorAll('input')
  await userEvent.click(one!)
  await userEvent.fill(other!, 'Neither')
  await userEvent.click(two!)
  await userEvent.fill(more!, 'Three')
  // Typing took the option back, as the first question has only one answer.
  expect(one!.checked).toBe(false)
  first.again(null)
  const kept = () => localStorage.getItem('kvr.answers')
  expect(kept()).toContain('Neither')

  // The id is new, but turn, callId and questions are the same, and only these make the key under
  // which the answers were kept.
  const { place } = draw(<Requests requests={[{ ...request, id: 'later' }]} answer={answer} />)
  answer.mockRejectedValueOnce(new Error('The agent cannot be reached.'))
  await userEvent.click(submit(place))
  await soon(() => expect(place.textContent).toContain('cannot be reached'))
  expect(kept()).toContain('Neither')
  await userEvent.click(submit(place))
  // The third question was left empty and is sent as an empty list; one answered question is
  // enough to submit.
  const answers = { 1: ['Neither'], 2: ['Two', 'Three'], 3: [] }
  expect(answer).toHaveBeenLastCalledWith('later', { kind: 'question', answers })
  expect(kept()).not.toContain('Neither')
})
