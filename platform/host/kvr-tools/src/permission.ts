import { z } from 'zod'
import type { Permission, Tool, ToolCall } from './tool.ts'

const Reason = z
  .object({ en: z.string().optional(), zh: z.string().optional() })
  .refine(({ en, zh }) => en?.trim() || zh?.trim(), 'a text in "en" or "zh" is needed')
const Allowance = z.object({ kind: z.enum(['run', 'read', 'change', 'site']), name: z.string() })
const Answer = z
  .looseObject({
    displayReason: Reason,
    detail: z.string(),
    needs: Allowance.loose().optional(),
    covers: Allowance.loose().optional(),
  })
  .optional()

/** What the tool asks the user for. Whoever writes a plugin reads what is wrong with that. */
export async function permissionOf(
  tool: Tool,
  input: unknown,
  call: Pick<ToolCall, 'agent' | 'signal'>,
): Promise<Permission | undefined> {
  const { name } = tool
  const shape = "answer { displayReason: { en: 'Roll the dice' }, detail: 'what exactly' }, or undefined"
  if (typeof tool.permission !== 'function')
    throw new Error(`The tool ${name} cannot run: its "permission" is no function. It has to ${shape}.`)
  const answer = await tool.permission(input as never, call)
  const { error } = Answer.safeParse(answer ?? undefined)
  if (error)
    throw new Error(`The tool ${name} cannot run: its "permission" has to ${shape}.\n${z.prettifyError(error)}`)
  return answer ?? undefined
}
