/*
 * Exercises the one-time import of agent presets on real temporary folders. The first test follows
 * a home through several calls to show which directories are taken, how names are rewritten and
 * that the written file is reused. The others check that a faulty preset aborts the import without
 * leaving a file, and that a home with nothing to import gets none.
 */
import { existsSync, readdirSync } from 'node:fs'
import path from 'node:path'
import { pathToFileURL } from 'node:url'
import { expect, test } from 'vitest'
import { testFolder, writeFiles } from '../../common/test-folder.ts'
import { legacyAgentPresetPatches } from './legacy-agent-presets.ts'

const PRESET = '@kestrove-ai/kvr-agent-preset'
/**
 * One relative name sits at the top level and points into the preset's folder; the other is inside
 * a group and points above it. The bare name 'g' must stay as it is.
 */
const plugins =
  '- id: tool\n  name: ./tool.js\n- id: g\n  name: g\n  group: true\n  config:\n    - id: inner\n      name: ../inner.js\n'

test('presets are imported once, and those of the profile win', () => {
  // Only 'research' qualifies: 'Alpha' and '-x' do not fit the id pattern, 'known' is declared by
  // the profile, and 'notes' is a file.
  const home = testFolder({
    '.agent-presets/research/agent.ravlin.yml': plugins,
    '.agent-presets/research/preset.yml': 'name: Research\norder: 2\n',
    '.agent-presets/Alpha/agent.ravlin.yml': plugins,
    '.agent-presets/-x/agent.ravlin.yml': plugins,
    '.agent-presets/known/agent.ravlin.yml': plugins,
    '.agent-presets/notes': '',
  })
  // Declared inside a group, to show that the search goes below the top level.
  const known = [{ insert: [{ group: true, config: [{ name: PRESET, config: { id: 'known' } }] }] }]
  const at = (...names: string[]) => pathToFileURL(path.join(home, '.agent-presets', ...names)).href
  const imported = {
    insert: [
      {
        id: 'desktop-legacy-preset-research',
        name: PRESET,
        config: {
          id: 'research',
          name: 'Research',
          order: 2,
          plugins: [
            { id: 'tool', name: at('research', 'tool.js') },
            { id: 'g', name: 'g', group: true, config: [{ id: 'inner', name: at('inner.js') }] },
          ],
        },
      },
    ],
  }
  expect(legacyAgentPresetPatches(home, known)).toEqual([imported])

  // Added after the import file exists, so it is not picked up. 'known' stays out as well,
  // although this call no longer declares it.
  writeFiles(home, { '.agent-presets/later/agent.ravlin.yml': plugins })
  expect(legacyAgentPresetPatches(home, [])).toEqual([imported])
  // An override that names the preset package hides the import just as an inserted row does.
  expect(legacyAgentPresetPatches(home, [{ id: 'mine', name: PRESET, config: { id: 'research' } }])).toEqual([])
})

test.each([
  [
    { 'preset.yml': '' },
    /^Cannot migrate legacy preset a: missing .*agent.ravlin.yml; original files remain unchanged$/,
  ],
  [{ 'preset.yml': '' }, /at .*: Error: preset.yml must be a map; original files remain unchanged$/, plugins],
  [{ 'preset.yml': 'name: 1' }, /: Error: preset.yml name must be a string;/, plugins],
  [{ 'preset.yml': 'order: .inf' }, /: Error: preset.yml order must be a finite number;/, plugins],
])('a preset that can not be read stops the import: %j', (files, message, list?: string) => {
  const home = testFolder()
  // Without a third column no plugin list is written, which is the first case's missing file.
  writeFiles(path.join(home, '.agent-presets', 'a'), { ...files, ...(list && { 'agent.ravlin.yml': list }) })
  expect(() => legacyAgentPresetPatches(home, [])).toThrow(message)
  // No import file is left behind, so the next start tries again.
  expect(readdirSync(home)).toEqual(['.agent-presets'])
})

test('a home without presets gets no file', () => {
  const home = testFolder({ '.agent-presets/notes': '' })
  expect(legacyAgentPresetPatches(home, [])).toEqual([])
  expect(existsSync(path.join(home, 'legacy-agent-presets.patch.yml'))).toBe(false)
})
