/*
 * Tests how the feed is read from packed text, how the base address is chosen from the
 * environment, and what the check for tools answers. The responses come from a function passed as
 * `request`, so no server is needed.
 */
import { expect, test } from 'vitest'
import { checkForStableUpdate, desktopReleasesBaseUrl, packagedDesktopGenericFeed } from './release-feed.ts'

test('the packaged feed is an encrypted address that anybody may read', () => {
  const feed = { provider: 'generic', url: 'https://example.com/app' }
  // Takes both kinds of quotes, CRLF and unknown keys. The query, the fragment and the slashes at
  // the end are cut off.
  expect(packagedDesktopGenericFeed(`provider: 'generic'\r\nurl: "https://example.com/app//?a#b"\r\nextra: x`)).toEqual(
    feed,
  )
  for (const url of ['http://example.com', 'https://someone@example.com', 'example.com', '/app'])
    expect(packagedDesktopGenericFeed(`url: ${url}\nprovider: generic`)).toBeUndefined()
  expect(packagedDesktopGenericFeed('provider: other\nurl: https://example.com')).toBeUndefined()
  // An indented key doesn't begin its line, so no address is found.
  expect(packagedDesktopGenericFeed('provider: generic\n  url: https://example.com')).toBeUndefined()
})

test('a variable that names no address means no feed, and no other one', () => {
  const older = { VELQUARIN_RELEASES_BASE_URL: 'https://older.example/' }
  expect(desktopReleasesBaseUrl(older)).toBe('https://older.example')
  // An empty variable is still set, so `??` doesn't go on to the older one.
  expect(desktopReleasesBaseUrl({ ...older, KVR_RELEASES_BASE_URL: '' })).toBeUndefined()
  expect(desktopReleasesBaseUrl({})).toMatch(/^https:.*\/0\/desktop\/app$/)
})

test('tools hear of a newer release, or nothing', async () => {
  const check = (answer: () => Response, currentVersion = '1.0.0') =>
    checkForStableUpdate({
      currentVersion,
      releasesBaseUrl: 'https://example.com',
      request: async () => answer(),
    })
  const channel = 'version: 1.1.0\n'
  const found = { status: 'update-available', currentVersion: '1.0.0', latestVersion: '1.1.0' }
  // Padded to exactly 4096 bytes, the most that is read; one byte more gives null below.
  expect(await check(() => new Response(channel.padEnd(4096)))).toEqual(found)
  expect(await check(() => new Response('version: 0.9.0'))).toMatchObject({ status: 'up-to-date' })
  const wrong: (() => Response)[] = [
    () => new Response(channel.padEnd(4097)),
    () => new Response(Buffer.concat([Buffer.from(channel), Buffer.from([0xff])])),
    () => new Response('version: v1.1.0'),
    () => new Response(channel, { status: 404 }),
    () => {
      throw new Error('offline')
    },
  ]
  for (const answer of wrong) expect(await check(answer)).toBeNull()
  // A current version that isn't stable ends the check before anything is requested.
  const unasked = () => expect.unreachable() as never
  expect(await check(unasked, '1.0.0-beta')).toBeNull()
})
