import { domainToASCII } from 'node:url'
import { expect, test } from 'vitest'
import { readableAddress } from './readable-address.ts'

test('addresses are shown as people write them, unless they could pass for others', () => {
  const written = [
    'https://茶叶.中国/绿茶?问=价格#第一',
    'https://例え.jp/',
    'https://한국-tea.example:8080/a%20b',
    'http://127.0.0.1:4321/',
  ]
  for (const address of written) expect(readableAddress(new URL(address).href), address).toBe(address)
  expect(readableAddress('')).toBe('')
  const unsafe = [
    // Cyrillic letters that look like Latin ones, what turns words round, and another encoding than UTF-8.
    `https://${domainToASCII('аррӏе.example')}/`,
    'https://tea.example/%E2%80%AEfdp.exe',
    'https://tea.example/%B2%E8',
  ]
  for (const address of unsafe) expect(readableAddress(address)).toBe(address)
})
