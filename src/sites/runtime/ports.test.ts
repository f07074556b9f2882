import { expect, test } from 'vitest'
import { allocateLocalSitePort, LocalSitePorts } from './ports.ts'

test('no port is given twice, nor one from which browsers show no page', async () => {
  const ports = new LocalSitePorts()
  const reserved = await Promise.all(Array.from({ length: 8 }, () => ports.reserve(6664, new Set())))
  expect(new Set(reserved).size).toBe(8)
  expect(reserved.filter((port) => port >= 6665 && port <= 6669)).toEqual([])

  const [first] = reserved as [number]
  ports.release(first)
  expect(await ports.reserve(first, new Set([first]))).not.toBe(first)
  expect(await ports.reserve(first, new Set())).toBe(first)
})

test('behind the last port the system chooses, and a failed search does not hold up the next', async () => {
  const taken = new Set([65_533, 65_534, 65_535])
  expect(await allocateLocalSitePort(65_533, taken)).toBeLessThan(65_533)

  const answers = [0, 5000]
  const ports = new LocalSitePorts(async () => answers.shift()!)
  const searches = [ports.reserve(1, new Set()), ports.reserve(1, new Set())]
  await expect(searches[0]).rejects.toThrow('local site port allocator returned an unavailable port')
  expect(await searches[1]).toBe(5000)
})
