import { expect, test } from 'vitest'
import { hostWithPage, said } from '../common/test-page.ts'
import type { SystemPermissionState } from './system-permissions-contract.ts'
import { handleSystemPermissions } from './system-permissions-route.ts'

test('the answer to a wish is what the system says after it', async () => {
  const microphone: SystemPermissionState = {
    id: 'microphone',
    status: 'not-determined',
    canRequest: true,
    canOpenSettings: true,
  }
  const opened: string[] = []
  const send = await hostWithPage({
    '/permissions': (...asked) =>
      handleSystemPermissions(...asked, {
        read: () => ({ permissions: [microphone] }),
        request: async (id) => {
          if (id !== 'microphone') throw new Error('not here')
          // The copy keeps the old status, so `request` returns an outdated answer. The route must
          // read again afterwards, or the POST below would still say 'not-determined'.
          const before = { permissions: [{ ...microphone }] }
          microphone.status = 'granted'
          return before
        },
        openSettings: async (id) => void opened.push(id),
      }),
  })
  const post = (body: unknown) => said(send('/permissions', 'POST', body))

  expect(await said(send('/permissions', 'GET'))).toEqual([200, { permissions: [microphone] }])
  expect(await post({ id: 'microphone', action: 'request' })).toEqual([
    200,
    { permissions: [{ ...microphone, status: 'granted' }] },
  ])
  expect((await post({ id: 'notifications', action: 'open-settings' }))[0]).toBe(200)
  expect(opened).toEqual(['notifications'])
  expect(await post({ id: 'accessibility', action: 'request' })).toEqual([
    500,
    { error: 'Unable to manage permission. Check system settings. / 请检查系统权限设置。' },
  ])
  // An unknown id, a missing key and an unknown action are each turned down while the body is
  // parsed, before the system is asked.
  for (const body of [
    { id: 'camera', action: 'request' },
    { id: 'microphone' },
    { id: 'microphone', action: 'grant' },
  ]) {
    expect(await post(body)).toEqual([400, { error: 'invalid permission action' }])
  }
})
