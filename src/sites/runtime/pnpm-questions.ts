import { rm, stat } from 'node:fs/promises'
import path from 'node:path'
import { isDeepStrictEqual } from 'node:util'
import { writeFileAtomic } from '@kestrove-ai/kvr-atomic-write'
import { parseYaml } from '../../common/yaml-document.ts'
import { EditorUpdateProcessAliveError } from '../errors.ts'
import { readText, recordOf } from './package-inputs.ts'

const SETTINGS_FILE = 'pnpm-workspace.yaml'

/**
 * pnpm asks in the settings of a project whether a package may be built, and makes that file where there is none. The
 * settings stay as the user has them; such packages stay unbuilt, as in older versions of pnpm.
 */
export async function withoutQuestions<Result>(root: string, install: () => Promise<Result>): Promise<Result> {
  const settings = await readText(root, SETTINGS_FILE)
  try {
    const result = await install()
    await withdrawQuestions(root, settings)
    return result
  } catch (error) {
    const isAlive = [error, (error as Error).cause].some((reason) => reason instanceof EditorUpdateProcessAliveError)
    if (!isAlive) await withdrawQuestions(root, settings)
    throw error
  }
}

/** Whether there are settings that hold nothing but questions, as installs of earlier versions have left them. */
export async function holdsOnlyQuestions(root: string): Promise<boolean> {
  const settings = await readText(root, SETTINGS_FILE)
  const { allowBuilds, ...others } = recordOf(parseYaml(settings ?? ''))
  const decisions = Object.values(recordOf(allowBuilds))
  return decisions.length > 0 && !Object.keys(others).length && !decisions.some(isDecision)
}

export async function removeSettings(root: string): Promise<void> {
  await rm(path.join(root, SETTINGS_FILE), { force: true })
}

async function withdrawQuestions(root: string, settings: string | undefined): Promise<void> {
  const present = await readText(root, SETTINGS_FILE)
  if (present === settings || !isDeepStrictEqual(answered(present), answered(settings))) return
  if (settings === undefined) return await removeSettings(root)
  const file = path.join(root, SETTINGS_FILE)
  await writeFileAtomic(file, settings, { mode: (await stat(file)).mode & 0o777 })
}

function answered(settings = ''): unknown {
  const { allowBuilds, ...others } = recordOf(parseYaml(settings))
  const decisions = Object.entries(recordOf(allowBuilds)).filter(([, decision]) => isDecision(decision))
  return [others, Object.fromEntries(decisions)]
}

function isDecision(value: unknown): boolean {
  return typeof value === 'boolean'
}
