import { globSync, readFileSync } from 'node:fs'
import path from 'node:path'
import { expect, test, vi } from 'vitest'
import { machine } from './desktop.ts'

test('the log tells what the host says, without its secrets, from the level on that the settings name', async () => {
  const { start, userData } = machine()
  const log = () =>
    globSync(path.join(userData, 'logs', '*'))
      .map((file) => readFileSync(file, 'utf8'))
      .join('')
  const desktop = await start({ KESTROVE_API_KEY: 'hunter2' })
  await desktop.healthy()
  await desktop.run(async ({ ctx }) => {
    const settings = ctx.get('settings')!
    ctx.logger.debug('too quiet')
    await settings.update('desktop-shell', { logLevel: 'debug' })
    ctx.logger.debug('loud enough')
    ctx.logger.error('refused:', new Error(`https://me:hunter2@service.invalid/?api_key=hunter2`), {
      headers: { authorization: 'Bearer hunter2', cookie: 'session=hunter2' },
      body: JSON.stringify({ password: 'hunter2' }),
    })
    ctx.logger.warn(`env: KESTROVE_API_KEY=${process.env.KESTROVE_API_KEY}`)
  })
  expect(log()).toContain('loud enough')
  expect(log()).toContain('refused:')
  expect(log()).not.toContain('too quiet')
  expect(log()).not.toContain('hunter2')
  const evidence = readFileSync(path.join(userData, 'lifecycle-events', 'startup.jsonl'), 'utf8')
    .trimEnd()
    .split('\n')
  expect(evidence).toHaveLength(24)
  expect(JSON.parse(evidence.at(-1)!)).toMatchObject({ eventName: 'startup.run.completed' })
})

test('the application goes on when the terminal that read its output has closed', async () => {
  const { start, userData } = machine()
  const desktop = await start()
  await desktop.booting()
  desktop.stopReading()
  const log = () => readFileSync(globSync(path.join(userData, 'logs', '*.error.log'))[0]!, 'utf8')
  await vi.waitFor(() => expect(log()).toContain('healthy start'))
  expect(await desktop.stop()).toBe(143)
  expect(log()).not.toContain('EPIPE')
})
