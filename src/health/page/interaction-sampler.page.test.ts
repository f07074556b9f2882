/*
 * Runs the interaction sampler in a real browser page. A table of small documents checks how hit
 * and dialogAt name the element marked with the id "at". One longer test then drives a single
 * sampler through a session, where each step depends on the focus, the input and the snapshot that
 * the steps before it left behind.
 */
import { afterEach, expect, test } from 'vitest'
import { userEvent } from 'vitest/browser'
import type { InteractionSnapshot } from '../interaction-contract.ts'
import { createInteractionSampler, dialogAt, hit } from './interaction-sampler.ts'

afterEach(() => {
  document.body.innerHTML = ''
})

/**
 * 81vh is just above the share of 0.8 that counts as a layer. The row with 79vw falls just below
 * it in width, and so is only page.
 */
const LAYER = 'position:fixed;inset:0 0 auto;height:81vh'

// Each row holds a name, the markup, the expected target and the expected dialog. The first has no
// element at all, so both functions get null.
test.each([
  ['nothing', '', 'none', null],
  ['text', '<p id="at"></p>', 'page', null],
  ['a field in a dialog', '<div role="dialog"><input id="at"></div>', 'field', 'unknown-dialog'],
  ['an icon in a button', '<button><i id="at"></i></button>', 'control', null],
  ['a link that leads nowhere', '<a id="at"></a>', 'page', null],
  ['a frame', '<iframe id="at"></iframe>', 'iframe', null],
  ['a part that is switched off', '<div inert><button id="at"></button></div>', 'inert', null],
  ['a menu', '<ul role="menu"><li id="at"></li></ul>', 'dialog', 'menu'],
  ['a known menu', '<ul role="menu" class="vlq-accountMenu" id="at"></ul>', 'dialog', 'account-menu'],
  ['a closed dialog', '<dialog style="display:block" id="at"></dialog>', 'page', null],
  [
    'the more special of two names',
    '<div aria-modal="true" class="vlq-workspaceModal"><form class="vlq-websiteCreateForm" id="at"></form></div>',
    'dialog',
    'create-website',
  ],
  [
    'what dims the page around a dialog',
    '<div class="vlq-workspaceModalLayer" id="at"><div class="vlq-workspaceModal" role="dialog"></div></div>',
    'backdrop',
    'workspace-dialog',
  ],
  ['what a closed dialog has left', '<div class="vlq-orgModalLayer" id="at"></div>', 'backdrop', 'switch-organization'],
  [
    'what dims the page beside a dialog',
    '<div role="presentation"><i aria-hidden="true" id="at"></i><b aria-modal="true" class="bt-market"></b></div>',
    'backdrop',
    'bot-market',
  ],
  ['a layer over the page', `<div style="${LAYER}"><p id="at"></p></div>`, 'viewport-layer', null],
  ['a layer that lets clicks through', `<div style="${LAYER};pointer-events:none" id="at"></div>`, 'page', null],
  ['a layer that leaves room', `<div style="${LAYER};width:79vw" id="at"></div>`, 'page', null],
  ['the page itself', `<div id="root" style="${LAYER}"><p id="at"></p></div>`, 'page', null],
])('a click on %s', (_, html, target, dialog) => {
  document.body.innerHTML = html
  const element = document.querySelector('#at')
  expect([hit(element, document), dialogAt(element)]).toEqual([target, dialog])
})

test('the page is looked at when something may be in the way, and once a minute', async () => {
  document.body.innerHTML = `
    <div class="kvrDesktopFrame"><button>Work</button></div>
    <div data-modal-backdrop style="${LAYER};display:none">
      <div role="dialog" data-shortcut-modal="settings" style="position:fixed;inset:10%"><input></div>
    </div>`
  const [work, layer, field] = ['button', '[data-modal-backdrop]', 'input'].map(
    (selector) => document.querySelector<HTMLElement>(selector)!,
  ) as [HTMLElement, HTMLElement, HTMLElement]
  const sampler = createInteractionSampler(document)
  // The first probe samples without any hint, because the checkpoint starts at zero.
  expect(await sampler.probe()).toEqual({
    dialogs: [],
    center: 'page',
    centerDialog: null,
    lastPointer: 'none',
    lastPointerDialog: null,
    keyDown: false,
    focus: 'page',
    focusInDialog: false,
    workspaceInert: false,
    pointerDisabled: false,
  })
  expect(sampler.probe()).toBe('heartbeat')
  // A dispatched event is not trusted, so the sampler does not record it. The next probe is told
  // of a native click that the page never saw, and that mismatch makes it sample.
  work.dispatchEvent(new PointerEvent('pointerdown', { bubbles: true }))
  expect(await sampler.probe(true), 'a click that never came').toMatchObject({ lastPointer: 'none' })
  await userEvent.click(work)
  // The real click moved the focus to the button, which is reason enough to sample, though the
  // click itself arrived.
  expect(await sampler.probe(true), 'another focus').toMatchObject({ lastPointer: 'control', focus: 'control' })
  await userEvent.click(work)
  // The second click changes no focus and lands on a plain control, so nothing asks for a
  // snapshot.
  expect(sampler.probe(true), 'a click that arrived').toBe('heartbeat')

  layer.style.display = 'block'
  field.focus()
  // The centre of the viewport and the focus both lie in the settings dialog, yet it is listed
  // once.
  expect(await sampler.probe()).toMatchObject({ dialogs: ['settings'], focus: 'field', focusInDialog: true })
  expect(sampler.probe()).toBe('heartbeat')
  await userEvent.keyboard('a')
  // The key did reach the page, so it counts only because the snapshot before it was a blocking
  // one.
  expect(await sampler.probe(false, true), 'typed into a dialog').toMatchObject({ keyDown: true })

  // Two forced probes without a wait between them: the second makes the first give up, which
  // resolves as no-frame instead of staying open.
  const overtaken = sampler.probe(false, false, true)
  const last = sampler.probe(false, false, true)
  expect(await overtaken).toEqual({ kind: 'no-frame', lastPointer: 'none', lastPointerDialog: null, keyDown: false })
  expect((await last) as InteractionSnapshot).toMatchObject({ dialogs: ['settings'] })
  sampler.dispose()
})
