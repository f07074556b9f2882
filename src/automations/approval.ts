import type { AutomationIdentity } from 'kvr-plugin-velquarin-provider'
import { z } from 'zod'
import { replacePrivateFile } from '../common/private-file.ts'
import { readTextIfPresent } from '../common/regular-file.ts'

/** For whom tasks may run, as it is kept from start to start. */
export interface AutomationApproval {
  version: 1
  lastConfirmed?: AutomationIdentity
  /** Only while the approval stands. */
  revision?: string
}

export interface ApprovalStorage {
  /** Nothing when there is no record yet. */
  read(): Promise<AutomationApproval | undefined>
  write(approval: AutomationApproval): Promise<void>
}

const filled = z.string().regex(/\S/)

export const AutomationIdentitySchema = z.object({ accountId: filled, tenantId: filled })

const ApprovalRecord = z
  .object({
    version: z.literal(1),
    lastConfirmed: AutomationIdentitySchema.optional(),
    revision: filled.optional(),
  })
  .refine(({ lastConfirmed, revision }) => lastConfirmed || !revision)

export function approvalFile(file: string): ApprovalStorage {
  return {
    async read() {
      const text = await readTextIfPresent(file)
      if (text === undefined) return undefined
      try {
        return ApprovalRecord.parse(JSON.parse(text))
      } catch {
        throw new Error('任务执行上下文记录无效，请检查本地存储。')
      }
    },
    write: (approval) => replacePrivateFile(file, JSON.stringify(approval)),
  }
}
