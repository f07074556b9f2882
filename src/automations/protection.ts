import type { Context } from '@kestrove-ai/ravlin'
import type { BarrierGate } from './barrier.ts'
import { mountAutomationBarrier } from './barrier.ts'
import type { AutomationGateLease } from './gate.ts'
import { RUN_INTERRUPTED } from './history.ts'
import { isHostEnding } from './host-end.ts'

/** Also found by another version of this module, which may come while the host runs. */
const PROTECTION = Symbol.for('velquarin.desktop-automation-protection')

interface Protection {
  readonly listeners: Set<() => void>
  /** The gate that counts now. Without one nothing may run by itself. */
  binding: Binding | undefined
  ready: Promise<unknown>
}

interface Binding {
  readonly gate: BarrierGate
  readonly ended: AbortController
}

type Host = Context & { [PROTECTION]?: Protection }

const CHANGED = '自动化执行保护已变化，任务已暂停。'

/**
 * Puts the host's agents behind the gate until the answer is called. What tasks have started may still report after
 * that, so the barrier itself stays, closed, until the host ends.
 */
export async function protectAutomationExecution(ctx: Context, gate: BarrierGate): Promise<() => void> {
  const host: Host = ctx.root
  const protection = host[PROTECTION] ?? protect(host)
  const binding = { gate, ended: new AbortController() }
  const tell = () => {
    for (const listener of [...protection.listeners]) listener()
  }
  protection.binding?.ended.abort(new Error(CHANGED))
  protection.binding = binding
  const unsubscribe = gate.subscribe(tell)
  tell()
  const release = () => {
    unsubscribe()
    // What runs has heard the true reason already.
    if (isHostEnding(host)) return
    binding.ended.abort(new Error(CHANGED))
    if (protection.binding !== binding) return
    protection.binding = undefined
    tell()
  }
  try {
    await protection.ready
  } catch (error) {
    release()
    throw error
  }
  return release
}

function protect(host: Host): Protection {
  const protection: Protection = { listeners: new Set(), binding: undefined, ready: Promise.resolve() }
  host[PROTECTION] = protection
  const end = () => {
    protection.binding?.ended.abort(new Error(RUN_INTERRUPTED))
    delete host[PROTECTION]
  }
  host.effect(() => end, 'desktop Host automatic protection lifetime')
  protection.ready = host.plugin({
    name: 'desktop Host automatic message barrier',
    inject: ['sessionProjections', 'llm', 'agents', 'tools', 'sessions'],
    apply: (scope) => mountAutomationBarrier(scope, boundGate(protection)),
  })
  return protection
}

/** Whichever gate is bound at the moment. */
function boundGate(protection: Protection): BarrierGate {
  return {
    isOpen: () => protection.binding?.gate.isOpen() ?? false,
    subscribe(listener) {
      protection.listeners.add(listener)
      return () => void protection.listeners.delete(listener)
    },
    capture(stamp): AutomationGateLease {
      const { binding } = protection
      if (!binding) throw new Error('自动化执行保护已关闭，任务已暂停。')
      const lease = binding.gate.capture(stamp)
      return {
        ...lease,
        signal: AbortSignal.any([lease.signal, binding.ended.signal]),
        check() {
          if (protection.binding !== binding) throw new Error(CHANGED)
          lease.check()
        },
      }
    },
  }
}
