import type { Session } from '@kestrove-ai/kvr-session'
import { expect, test, vi } from 'vitest'
import { WorkingDirectory } from './working-directory.ts'

test('work on a drive that is gone can be stopped, and all of it waits for one look', async () => {
  const answer = Promise.withResolvers<{ isDirectory(): boolean }>()
  const look = vi.fn(() => answer.promise)
  const folders = new WorkingDirectory(look)
  const session = { header: { cwd: '/net/shop' } } as Session
  const stop = new AbortController()
  const stopped = folders.ensure({ session }, stop.signal)
  const waiting = folders.ensure({ session })
  stop.abort(new Error('stopped'))
  await expect(stopped).rejects.toThrow('stopped')
  await expect(folders.ensure({ session }, stop.signal)).rejects.toThrow('stopped')
  answer.resolve({ isDirectory: () => true })
  expect(await waiting).toBe('/net/shop')
  expect(look).toHaveBeenCalledOnce()

  look.mockRejectedValueOnce(new Error('ENOENT'))
  await expect(folders.ensure({ session })).rejects.toThrow('directory does not exist: "/net/shop"')
})
