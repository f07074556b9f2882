import { readPageAnswer } from '../../common/page-answer.ts'
import type { DesktopStartupRecoveryActionName } from './startup-recovery-contract.ts'
import { RECOVERY_ACTIONS } from './startup-recovery-contract.ts'

export const RECOVERY_SCHEME = 'kvr-recovery:'

const MIN_ID_LENGTH = 8
const MAX_ID_LENGTH = 160
const MAX_NAME_BYTES = 255

export interface DesktopStartupRecoveryAction {
  action: DesktopStartupRecoveryActionName
  /** What the action is about, or the right to do it. */
  id?: string
  name?: string
}

/** What the user decided in the recovery window, by the address that its page turns to. */
export function parseDesktopStartupRecoveryAction(address: string): DesktopStartupRecoveryAction | undefined {
  const answer = readPageAnswer(address, RECOVERY_SCHEME)
  const action = RECOVERY_ACTIONS.find((name) => name === answer?.name)
  if (!answer || !action) return
  const { id, name, ...others } = Object.fromEntries(answer.query) as Record<string, string | undefined>
  const given = Number(id !== undefined) + Number(name !== undefined)
  if (Object.keys(others).length || answer.query.length !== given) return
  if (needsId(action) ? !isId(id) : id !== undefined) return
  const needsName = action === 'switch-profile' || action === 'set-file-aside'
  if (needsName ? !isName(name) : name !== undefined) return
  return { action, ...(id !== undefined && { id }), ...(name !== undefined && { name }) }
}

function needsId(action: DesktopStartupRecoveryActionName): boolean {
  return /^(?:preview|confirm)-/.test(action) || action === 'switch-profile' || action === 'rollback-last-known-good'
}

function isId(id: string | undefined): boolean {
  return id !== undefined && id.length >= MIN_ID_LENGTH && id.length <= MAX_ID_LENGTH
}

/** Enough to be the name of one file or folder; whoever uses it knows the rest of the rule. */
function isName(name: string | undefined): boolean {
  return !!name && Buffer.byteLength(name) <= MAX_NAME_BYTES && !/[/\\\0\r\n]/.test(name)
}
