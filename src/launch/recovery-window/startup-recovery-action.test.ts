import { expect, test } from 'vitest'
import { parseDesktopStartupRecoveryAction } from './startup-recovery-action.ts'

const withQuery = (action: string, query: object) =>
  `kvr-recovery://${action}?${new URLSearchParams(Object.entries(query))}`
const id = 'a'.repeat(8)

test('an address is an action with exactly what that action needs', () => {
  expect(parseDesktopStartupRecoveryAction('kvr-recovery://quit')).toEqual({ action: 'quit' })
  for (const action of [
    { action: 'preview-disable', id },
    { action: 'confirm-rollback', id: 'a'.repeat(160) },
    { action: 'rollback-last-known-good', id },
    { action: 'switch-profile', id, name: '我的 work&play' },
    { action: 'switch-profile', id, name: 'a'.repeat(255) },
    { action: 'set-file-aside', name: 'settings.yaml' },
  ]) {
    const { action: name, ...query } = action
    expect(parseDesktopStartupRecoveryAction(withQuery(name, query))).toEqual(action)
  }
})

test.each([
  'quit',
  'https://quit',
  'kvr-recovery://quit/',
  'kvr-recovery://quit#now',
  'kvr-recovery://QUIT',
  'kvr-recovery://me@quit',
  'kvr-recovery://quit:80',
  'kvr-recovery://explode',
  withQuery('quit', { id }),
  withQuery('restart', { name: 'work' }),
  'kvr-recovery://preview-disable',
  withQuery('preview-disable', { id: 'a'.repeat(7) }),
  withQuery('preview-disable', { id: 'a'.repeat(161) }),
  `${withQuery('preview-disable', { id })}&id=${id}`,
  withQuery('preview-disable', { id, more: '' }),
  withQuery('switch-profile', { id }),
  withQuery('switch-profile', { id, name: '' }),
  withQuery('switch-profile', { id, name: '../work' }),
  withQuery('switch-profile', { id, name: 'work\n' }),
  withQuery('set-file-aside', { name: '../settings.yaml' }),
  withQuery('switch-profile', { id, name: 'é'.repeat(128) }),
])('%s is no action', (address) => {
  expect(parseDesktopStartupRecoveryAction(address)).toBeUndefined()
})
