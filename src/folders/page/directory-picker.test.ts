/*
 * Checks the two requests to the desktop's server and the globals that offer them to the page. The
 * requests run against a fake that records what it was asked and gives a fixed answer, so no
 * server is needed. The bridge test sends nothing and only compares which functions the globals
 * hold.
 */
import { expect, test } from 'vitest'
import {
  installDesktopDirectoryPickerBridge,
  requestDesktopDirectory,
  requestDesktopDirectorySelection,
  requestDesktopDirectoryValidation,
} from './directory-picker.ts'

const answering = (body: string, status = 200) => {
  const asked: unknown[] = []
  const request = async (path: string, { method, body: sent }: RequestInit) => {
    asked.push([method, path, sent])
    return new Response(body, { status })
  }
  return { asked, request }
}

test('the system is asked for a folder, and whether it may be a workspace', async () => {
  const chosen = answering('{"selection":{"path":"/a b ","name":"a b "}}')
  expect(await requestDesktopDirectorySelection(chosen.request)).toEqual({ path: '/a b ', name: 'a b ' })
  // Adds a second entry to chosen.asked; the comparison below looks at the first.
  expect(await requestDesktopDirectory(chosen.request)).toBe('/a b ')
  expect(await requestDesktopDirectory(answering('{"selection":null}').request)).toBeNull()
  const allowed = answering('{"allowed":false}')
  expect(await requestDesktopDirectoryValidation('/a b ', allowed.request)).toBe(false)
  expect([chosen.asked[0], allowed.asked[0]]).toEqual([
    ['POST', '/_kvr/desktop/pick-directory', undefined],
    ['POST', '/_kvr/desktop/validate-directory', '{"path":"/a b "}'],
  ])
})

// Each body goes to both functions. In the third row the blank name fails the selection and the
// string "true" fails the validation. In the first, null would mean a cancelled choice, but status
// 500 is checked before the body.
test.each([
  ['{"selection":null}', 500, 'could not open', 'could not validate'],
  ['{}', 200, 'invalid response from the system folder picker', 'invalid workspace validation response'],
  ['{"selection":{"path":"/a","name":" "},"allowed":"true"}', 200, 'invalid response', 'invalid workspace'],
  ['<html>', 200, 'JSON', 'JSON'],
])('the answer %s with status %i is a failure', async (body, status, picking, validating) => {
  const { request } = answering(body, status)
  await expect(requestDesktopDirectorySelection(request)).rejects.toThrow(picking)
  await expect(requestDesktopDirectoryValidation('/a', request)).rejects.toThrow(validating)
})

test('the newest bridge counts, and its end doesn’t bring back one that has gone', () => {
  const page = globalThis as Record<string, unknown>
  const now = () => [page.__KVR_DESKTOP_PICK_DIRECTORY__, page.__KVR_DESKTOP_VALIDATE_DIRECTORY__]
  const install = () => ({ remove: installDesktopDirectoryPickerBridge(), globals: now() })
  const [first, second, third] = [install(), install(), install()]
  second.remove()
  expect(now()).toEqual(third.globals)
  third.remove()
  // The second was removed while the third covered it, so the value falls back past it to the
  // first.
  expect(now()).toEqual(first.globals)
  const somebodyElse = async () => null
  page.__KVR_DESKTOP_PICK_DIRECTORY__ = somebodyElse
  // The foreign picker stays, as the bridge takes back just its own value. A repeated removal
  // changes nothing.
  first.remove()
  first.remove()
  expect(now()).toEqual([somebodyElse, undefined])
  delete page.__KVR_DESKTOP_PICK_DIRECTORY__
})
