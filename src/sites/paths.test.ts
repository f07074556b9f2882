import { expect, test } from 'vitest'
import { comparableProjectRoot, localSiteDirectoryName, sameLocalSiteProjectRoot, siteId } from './paths.ts'

test('each spelling of a folder is the same project', () => {
  const same = [
    ['/home/mei/site', '/home/mei/x/../site/'],
    ['C:\\Sites\\Shop', 'c:/sites/./shop'],
    ['\\\\Server\\share\\site', '\\\\server\\share\\site'],
  ]
  const different = [
    ['/home/mei/site', '/home/mei/Site'],
    ['/sites/shop', 'C:\\sites\\shop'],
    ['site', 'site'],
    ['\\site', '\\site'],
    ['/a\0', '/a\0'],
  ]
  expect(same.filter(([one, other]) => !sameLocalSiteProjectRoot(one!, other!))).toEqual([])
  expect(different.filter(([one, other]) => sameLocalSiteProjectRoot(one!, other!))).toEqual([])
  expect(comparableProjectRoot(`/${'x'.repeat(32_768)}`)).toBeUndefined()
})

test('a site has one id and is named after its folder', () => {
  expect(siteId('/sites/./shop', 'linux')).toBe(siteId('/sites/shop', 'linux'))
  expect(siteId('/sites/shop', 'linux')).toMatch(/^[0-9a-f]{20}$/)
  expect(siteId('C:\\Sites\\Shop', 'win32')).toBe(siteId('c:/sites/shop', 'win32'))
  expect(['/sites/网站', 'D:\\sites\\shop', 'D:\\', '/'].map(localSiteDirectoryName)).toEqual([
    '网站',
    'shop',
    'D:\\',
    '/',
  ])
})
