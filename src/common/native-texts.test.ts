import { expect, test } from 'vitest'
import { desktopLocaleFromLanguageTag, desktopTrayLabel } from './native-texts.ts'

test('Chinese is chosen for zh and its regions only', () => {
  const tags = ['zh', 'zh-CN', 'ZH_tw', 'zh-Hans-CN', 'zhx', 'en-US', '', 'cmn-Hans']
  expect(tags.map(desktopLocaleFromLanguageTag)).toEqual(['zh', 'zh', 'zh', 'zh', 'en', 'en', 'en', 'en'])
  expect(desktopTrayLabel('zh', 'profile', 'work')).toBe('配置文件：work')
})
