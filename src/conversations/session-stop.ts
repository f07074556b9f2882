/*
 * Passes the stopping of an agent on to its running subagents, and takes their closing reports out
 * of its inbox. Subagent events keep a set of children for each agent, and each step hands over
 * the abort signal to watch. When that signal aborts for a user or a parent, the children are
 * marked as stopped and interrupted. The mark is used up by the first report that arrives from
 * that child.
 */
import type { Agent, StopReason } from '@kestrove-ai/kvr-agent'
import type { Context } from '@kestrove-ai/ravlin'

/** What is remembered of one agent while it lives. */
interface Owner {
  /** Subagents that work for it now, by their sessions. */
  children: Set<string>
  /** Those that were stopped with it and have yet to report. */
  stopped: Set<string>
  /** Of the present step. */
  signal?: AbortSignal
  leaveSignal?: () => void
  leaveInbox: () => void
}

const EVERYWHERE = { global: true }

/**
 * An agent that is stopped takes its subagents with it. What those still report would wake it again, so
 * it never hears of that.
 */
export function installSessionStop(ctx: Context): void {
  ctx.inject(['agents', 'subagents'], (scope) => {
    const { agents, subagents, logger } = scope
    const owners = new Map<Agent, Owner>()

    const ownerOf = (agent: Agent): Owner => {
      const known = owners.get(agent)
      if (known) return known
      const stopped = new Set<string>()
      // The kind is tested first, so other messages leave the mark alone. delete answers true
      // once, so a later report of the same child gets through.
      const leaveInbox = agent.ctx.on('agent/inbox/inserted', ({ message: { id, source } }) => {
        if (source.kind === 'subagent-settled' && stopped.delete(String(source.senderSessionId))) agent.inbox.remove(id)
      })
      const owner: Owner = { children: new Set(), stopped, leaveInbox }
      owners.set(agent, owner)
      return owner
    }

    const forget = (agent: Agent) => {
      const owner = owners.get(agent)
      owners.delete(agent)
      owner?.leaveSignal?.()
      owner?.leaveInbox()
    }

    const stopChildren = (agent: Agent, { children, stopped }: Owner, reason: Partial<StopReason> | undefined) => {
      // An abort for another reason leaves the children running and their reports welcome.
      if (reason?.kind !== 'user' && reason?.kind !== 'parent') return
      // A copy, since children may end and leave the set meanwhile. All are marked before the
      // first is interrupted, so a report that comes at once is already expected.
      const ids = [...children]
      for (const id of ids) stopped.add(id)
      for (const id of ids) void interrupt(id, agent)
    }
    const interrupt = async (id: string, agent: Agent) => {
      try {
        await subagents.interrupt(id, { kind: 'ancestor', agent })
      } catch (error) {
        logger.warn(`Could not stop child ${id}: ${error}`)
      }
    }

    const follow = (agent: Agent, signal: AbortSignal) => {
      const owner = ownerOf(agent)
      // Steps may share a signal; listening again would stop the children twice.
      if (owner.signal === signal) return
      owner.leaveSignal?.()
      const stop = () => stopChildren(agent, owner, signal.reason)
      owner.signal = signal
      owner.leaveSignal = () => signal.removeEventListener('abort', stop)
      // A signal that has already aborted sends no further event, so the children are stopped
      // directly.
      if (signal.aborted) stop()
      else signal.addEventListener('abort', stop, { once: true })
    }

    scope.effect(() => () => [...owners.keys()].forEach(forget), 'desktop session stop propagation')
    scope.on('agent/created', ({ agent }) => void ownerOf(agent), EVERYWHERE)
    scope.on('agent/disposed', ({ agent }) => forget(agent), EVERYWHERE)
    scope.on(
      'subagent/start',
      ({ id, parentSessionId }) => {
        const parent = agents.get(parentSessionId)
        if (!parent) return
        const { children, stopped } = ownerOf(parent)
        // A child that is started again does new work, and a mark left from before would swallow
        // its report.
        stopped.delete(id)
        children.add(id)
      },
      EVERYWHERE,
    )
    scope.on(
      'subagent/end',
      ({ id, parentSessionId }) => {
        const parent = agents.get(parentSessionId)
        // Only children loses the id. The mark in stopped has to outlast the end, as the report
        // may still be on its way.
        if (parent) owners.get(parent)?.children.delete(id)
      },
      EVERYWHERE,
    )
    scope.on(
      'agent/pre-step',
      ({ agent, signal }, next) => {
        // Before next, so that an abort during the step is already watched.
        follow(agent, signal)
        return next()
      },
      EVERYWHERE,
    )

    // Sessions that were open before this was here.
    for (const agent of agents.list()) ownerOf(agent)
    // For these no start event will come, so the parent is read from the session header. A child
    // whose parent is not open is passed over.
    for (const { id, session } of agents.list()) {
      const { parentSession, origin } = session.header
      const parent = origin === 'subagent' && parentSession ? agents.get(parentSession) : undefined
      if (parent) ownerOf(parent).children.add(id)
    }
  })
}
