import type { Agent } from '@kestrove-ai/kvr-agent'
import type { ApprovalDecision, LocalText } from '@kestrove-ai/kvr-session'
import type { Context } from '@kestrove-ai/ravlin'
import type { RequestDesk } from './request-desk.ts'
import { conversationOf } from './request-desk.ts'

declare module '@kestrove-ai/ravlin' {
  interface Services {
    approvals: Approvals
  }

  interface Events {
    /** A handler decides, or leaves that to `next()`; the last one asks in the conversation. */
    'approval/request': (request: ApprovalRequest, next: () => Promise<ApprovalDecision>) => Promise<ApprovalDecision>
  }
}

export interface ApprovalRequest {
  agent: Agent | undefined
  /** The model's call that needs it. */
  callId: string
  toolName: string
  displayReason: LocalText
  /** The command or the path in full. */
  detail: string
  signal: AbortSignal
}

/** The service `approvals`: asks the user, unless he has allowed the tool for the conversation already. */
export class Approvals {
  private readonly ctx: Context
  private readonly desk: RequestDesk
  /** Tools by conversation. Nothing of this is kept on disk: a new start asks again. */
  private readonly allowed = new Map<string, Set<string>>()

  constructor(ctx: Context, desk: RequestDesk) {
    this.ctx = ctx
    this.desk = desk
    ctx.on('api-session/removed', (id) => void this.allowed.delete(id))
  }

  /** Fails when nobody can be asked, and with the signal's reason when that aborts. */
  async decide(request: ApprovalRequest): Promise<ApprovalDecision> {
    if (this.isAllowed(request)) return 'allowed-for-conversation'
    const { en, zh } = request.displayReason
    // Whoever asks the user shows him this.
    const shown = {
      ...request,
      displayReason: { en: en && legible(en), zh: zh && legible(zh) },
      detail: legible(request.detail),
    }
    const decision = await this.ctx.waterfall('approval/request', shown, () => this.ask(shown))
    request.signal.throwIfAborted()
    if (decision === 'allowed-for-conversation' && request.agent) {
      const conversation = conversationOf(this.ctx, request.agent)
      this.allowed.set(conversation, new Set(this.allowed.get(conversation)).add(request.toolName))
    }
    return decision
  }

  private isAllowed({ agent, toolName }: ApprovalRequest): boolean {
    return agent !== undefined && (this.allowed.get(conversationOf(this.ctx, agent))?.has(toolName) ?? false)
  }

  private async ask(request: ApprovalRequest): Promise<ApprovalDecision> {
    // Other handlers take their time, and the user may have allowed the tool meanwhile.
    if (this.isAllowed(request)) return 'allowed-for-conversation'
    const { agent, callId, toolName, displayReason, detail, signal } = request
    const answer = await this.desk.ask(agent, signal, { kind: 'approval', callId, toolName, displayReason, detail })
    return answer.kind === 'approval' ? answer.decision : 'rejected'
  }
}

/** Characters that hide or turn round others would show the user something else than what is run. */
function legible(text: string): string {
  return text
    .replaceAll('\r\n', '\n')
    .replace(
      /[\0-\x08\x0b-\x1f\x7f-\x9f\u061c\u200b-\u200f\u2028-\u202e\u2060-\u206f\ufeff]/g,
      (character) => `\\u${character.charCodeAt(0).toString(16).padStart(4, '0')}`,
    )
}
