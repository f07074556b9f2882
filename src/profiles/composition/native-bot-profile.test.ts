/*
 * Runs nativeBotPatches over a table of patch lists and compares its one insert patch with the
 * expected rows, order included. The cases cover which bot configuration wins, bots inside groups,
 * web search rows, and settings handed over from messaging packages.
 */
import type { LoaderPatch, LoaderRow } from '@kestrove-ai/kvr-app-boot'
import { expect, test } from 'vitest'
import { nativeBotPatches } from './native-bot-profile.ts'

const BOT = '@velquarin/vlq-qz-bot'
const other = { id: 'x', name: 'x' }
/**
 * Leaves the key "config" out when none is given, as nativeBotPatches does for a bot without
 * configuration.
 */
const bot = (config?: unknown) => ({ id: 'bot', name: BOT, ...(config !== undefined && { config }) })
const search = { id: 'web-search-auto', name: `${BOT}/web-search` }
const web = (searchProvider: string) => ({ id: 'web', name: '@kestrove-ai/kvr-web', config: { searchProvider } })

// Each case holds a title, the patches, the expected rows and whether an old bot was installed.
// Without the last one the parameter's default, false, applies. The bot ends each expected list,
// wherever its row stood before.
test.each<[string, LoaderPatch[], LoaderRow[], boolean?]>([
  [
    'the configuration of the row "bot" wins',
    [{ insert: [bot({ a: 1 }), { id: 'old', name: 'qz-bot', config: { b: 2 } }, other] }],
    [other, bot({ a: 1 })],
  ],
  [
    'an override for the earlier name reaches the bot, and nothing switches it off',
    [{ insert: [bot({ a: 1 })] }, { id: 'bot', name: 'qz-bot', disabled: true, config: { b: 2 } }],
    [bot({ a: 1, b: 2 })],
  ],
  [
    'a bot leaves its group',
    [{ insert: [{ id: 'g', group: true, config: [other, { id: 'b', name: 'qz-bot' }, search] }] }],
    [{ id: 'g', group: true, config: [other, search] }, bot()],
  ],
  [
    'one web search remains',
    [{ insert: [{ id: 's', name: 'qz-bot/web-search', disabled: true }, search] }],
    [{ ...search, disabled: true }, bot()],
  ],
  ['an old installation keeps its web search', [{ insert: [web('auto')] }], [web('auto'), search, bot()], true],
  ['unless another one is chosen', [{ insert: [web('http')] }], [web('http'), bot()], true],
  [
    'file locations of the removed messaging packages move to the bot',
    [
      {
        insert: [
          {
            group: true,
            disabled: true,
            config: [
              { name: '@botvantrel/im-provider', config: { a: { dataDir: '/d', port: 5 }, b: { port: 6 }, c: 'text' } },
            ],
          },
          bot({ kept: 1 }),
        ],
      },
    ],
    [
      { group: true, disabled: true, config: [] },
      bot({ kept: 1, desktopLegacyIm: { channels: { a: { dataDir: '/d' } }, disabled: true } }),
    ],
  ],
])('%s', (_name, patches, rows, legacyBotInstalled) => {
  expect(nativeBotPatches(patches, legacyBotInstalled)).toEqual([{ insert: rows }])
})
