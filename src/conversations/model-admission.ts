/*
 * Decides whether a task may start with a chosen model, by returning quietly or throwing a
 * sentence for the user. Where velquarinProvider exists its catalog alone decides; otherwise the
 * host's llm service is asked for its list, under a time limit. The entry for conversations just
 * picks the model and hands it to the same check.
 */
import type { Agent } from '@kestrove-ai/kvr-agent'
import type { Sentence } from '@kestrove-ai/kvr-api-remotes'
import type { Llm } from '@kestrove-ai/kvr-llm'
import type { AgentOptions } from '@kestrove-ai/kvr-session'
import type { Context } from '@kestrove-ai/ravlin'
import type {} from 'kvr-plugin-velquarin-provider'
import { withinTime } from '../common/within-time.ts'

const LONGEST_CHECK_MS = 15_000

/** Fails, with a sentence for the user, unless this model can answer now. */
export async function requireAvailableModel(ctx: Context, choice: AgentOptions | undefined): Promise<void> {
  if (!choice?.provider.trim() || !choice.model.trim()) throw new Error('请先选择可用模型，再提交任务。')
  const provider = ctx.get('velquarinProvider')
  if (provider) {
    const { status, groups } = provider.catalogSnapshot()
    // The pair has to match within one group: the same model id under another provider does not
    // count.
    const isOffered = groups.some((group) => group.provider === choice.provider && hasModel(group.models, choice))
    if (provider.auth.requestIdentity() && status === 'ready' && isOffered) return
    throw new Error('当前模型不可用，请重新获取模型并确认选择后再提交。' satisfies Sentence)
  }
  // The desktop always comes with the maker's models.
  if (ctx.has('desktopProfiles')) throw new Error('当前企业模型目录不可用，请重试。')
  await requireHostModel(ctx.get('llm'), choice)
}

/** The same for the model with which a conversation goes on. */
export function requireSessionModel(ctx: Context, agent: Pick<Agent, 'model'>): Promise<void> {
  // A conversation's own choice wins even if blank, and is then refused; with neither, undefined
  // is refused as nothing chosen.
  return requireAvailableModel(ctx, agent.model.current() ?? ctx.get('agentDefaultModel')?.current())
}

async function requireHostModel(llm: Llm | undefined, choice: AgentOptions): Promise<void> {
  const provider = llm?.providers().find(({ id }) => id === choice.provider)
  if (!provider) throw new Error('当前模型服务不可用，请重新选择模型。')
  const models = await withinTime(provider.models(), LONGEST_CHECK_MS)
  // An empty list is truthy, so it passes here and fails the lookup below.
  if (!models) throw new Error('模型检查超时，请重试。')
  if (!hasModel(models, choice)) throw new Error(`当前模型 ${choice.model} 不可用，请重新选择模型。`)
}

function hasModel(models: readonly { id: string }[], { model }: AgentOptions): boolean {
  return models.some(({ id }) => id === model)
}
