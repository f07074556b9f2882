import { expect, test } from 'vitest'
import { readEndpoint } from './endpoint.ts'

test('addresses and model names as people type them', () => {
  const cases = [
    ['https://api.example.com/v1/', 'https://api.example.com/v1'],
    ['api.example.com/v1/chat/completions', 'https://api.example.com/v1'],
    ['localhost:11434/v1', 'http://localhost:11434/v1'],
    ['0.0.0.0:8000', 'http://0.0.0.0:8000'],
    ['https://a.com/v1/chat/completions?api-version=2', 'https://a.com/v1?api-version=2'],
    ['https://a.com/?api-version=2', 'https://a.com?api-version=2'],
    ['http://127.0.0.1:8080', 'http://127.0.0.1:8080'],
    ['', undefined],
    ['ftp://example.com', undefined],
    ['not an address', undefined],
    ['https:/api.example.com/v1', 'https://api.example.com/v1'],
    ['https://me:secret@example.com', undefined],
  ]
  for (const [typed, baseUrl] of cases) {
    expect(readEndpoint(typed!, 'a')?.baseUrl, typed).toBe(baseUrl)
  }
  expect(readEndpoint('example.com', ' big, small，big,')).toEqual({
    baseUrl: 'https://example.com',
    isGuess: true,
    models: ['big', 'small'],
  })
  expect(readEndpoint('example.com', ' ,')?.models).toEqual([])
})
