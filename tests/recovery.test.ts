import { globSync, readFileSync, writeFileSync } from 'node:fs'
import path from 'node:path'
import { expect, test } from 'vitest'
import { machine } from './desktop.ts'

test('the settings page brings the profile back as it last started well, without loss of what came later', async () => {
  const { start, hostHome, userData } = machine()
  const profile = path.join(hostHome, 'profiles', 'desktop')
  const read = (name: string) => readFileSync(path.join(profile, name), 'utf8')
  const desktop = await start()
  await desktop.healthy()
  const before = read('package.json')
  writeFileSync(path.join(profile, 'package.json'), before.replace('"private"', '"planned": true, "private"'))
  writeFileSync(path.join(profile, 'ravlin.patch.yml'), '- id: planned\n  disabled: true\n')

  const status = await desktop.run(({ page }) => {
    const request = { method: 'POST', headers: { 'content-type': 'application/json' }, body: '{}' }
    const script = `fetch('/api/desktop/profiles/rollback', ${JSON.stringify(request)}).then(({ status }) => status)`
    return page()!.runScript(script)
  })
  expect(status).toBe(202)
  expect(await desktop.exited).toBe(0)
  await desktop.ended
  expect(desktop.output()).toContain('Last healthy configuration restored')
  expect(desktop.output()).toContain('started anew')
  expect(read('package.json')).toBe(before)
  const aside = globSync(path.join(userData, 'health-snapshots/*/changed-*/*')).sort()
  expect(aside.map((file) => path.basename(file))).toEqual(['package.json', 'ravlin.patch.yml'])
  expect(readFileSync(aside[1]!, 'utf8')).toContain('planned')
})

test('a restore that died with the application is finished by the next start', async () => {
  const { start, hostHome, userData } = machine()
  const first = await start()
  await first.healthy()
  await first.stop()
  const [latest] = globSync(path.join(userData, 'health-snapshots/*/latest'))
  const marker = { version: 1, failureGeneration: 'manual-1', attemptedAt: '2027-01-01T00:00:00.000Z' }
  writeFileSync(path.join(latest!, 'restore-marker.json'), JSON.stringify(marker), { mode: 0o600 })
  const manifest = path.join(hostHome, 'profiles', 'desktop', 'package.json')
  const before = readFileSync(manifest, 'utf8')
  writeFileSync(manifest, 'half')

  const next = await start()
  await next.healthy()
  expect(readFileSync(manifest, 'utf8')).toBe(before)
})
