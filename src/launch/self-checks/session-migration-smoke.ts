import { existsSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs'
import path from 'node:path'
import * as persistence from '@kestrove-ai/kvr-session-persistence-jsonl'
import { Context } from '@kestrove-ai/ravlin'
import { smokeFailure } from './smoke-failure.ts'

const ID = 'packaged-migration'
const FORMER = {
  type: 'session',
  version: 2,
  id: ID,
  createdAt: 1,
  isSeeded: false,
  delegationDepth: 0,
  agentPreset: 'code',
}

/** Opens a conversation of an earlier release: it goes on in a log of today's form, and the old one stays as it is. */
export async function smokeSessionMigration(root: string): Promise<void> {
  const folder = path.join(root, '_no-cwd', ID)
  const former = path.join(folder, 'session.v2.jsonl')
  const current = path.join(folder, 'session.v4.jsonl')
  const text = `${JSON.stringify(FORMER)}\n`
  mkdirSync(folder, { recursive: true })
  writeFileSync(former, text)
  // The new log must be found by its name, also where the host would pack it.
  const config = { root, compression: 'none' }
  const ctx = new Context()
  try {
    await ctx.plugin(persistence, config)
    const log = await ctx.sessionPersistence.open(ID).catch((cause) => {
      throw smokeFailure('did not migrate the V2 session to V4', cause)
    })
    const { version, agentPreset } = log.header
    await log.close()
    if (version !== 4) throw smokeFailure('did not migrate the V2 session to V4')
    if (agentPreset !== 'ptc') throw smokeFailure('did not migrate the legacy code preset to ptc')
    await ctx.sessionPersistence.flush()
    if (!existsSync(current)) throw smokeFailure('did not publish the V4 session log')
    if (readFileSync(former, 'utf8') !== text) throw smokeFailure('changed the original V2 session log')
  } finally {
    await ctx.fiber.dispose()
  }
}
