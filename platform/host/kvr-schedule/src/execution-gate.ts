import type { Context } from '@kestrove-ai/ravlin'

/** Decides whether work that nobody watches may run now. */
export interface ScheduleExecutionGate {
  isOpen(): boolean
  /** Admits one piece of work; fails while the gate is closed. */
  capture(): ScheduleAdmission
  subscribe(listener: () => void): () => void
}

export interface ScheduleAdmission {
  /** What the work was admitted under. Its messages carry it on. */
  readonly stamp: string
  /** Fails once the work is no longer admitted. */
  check(): void
}

/** Every piece of scheduled work of this host passes the gate that was registered last. */
export function registerScheduleExecutionGate(ctx: Context, gate: ScheduleExecutionGate): () => void {
  const host = hostOf(ctx)
  const unsubscribe = gate.subscribe(() => tell(host))
  host.gate = gate
  tell(host)
  return () => {
    unsubscribe()
    if (host.gate !== gate) return
    host.gate = undefined
    tell(host)
  }
}

/** Also true on a host without a gate. */
export function scheduleExecutionAllowed(ctx: Context): boolean {
  return hostOf(ctx).gate?.isOpen() ?? true
}

/** Nothing on a host without a gate; fails while the gate is closed. */
export function captureScheduleExecution(ctx: Context): ScheduleAdmission | undefined {
  return hostOf(ctx).gate?.capture()
}

/** Hears whenever `scheduleExecutionAllowed` may have changed. */
export function watchScheduleExecution(ctx: Context, listener: () => void): () => void {
  const { listeners } = hostOf(ctx)
  const watch = () => listener()
  listeners.add(watch)
  return () => void listeners.delete(watch)
}

interface Host {
  gate?: ScheduleExecutionGate
  readonly listeners: Set<() => void>
}

const hosts = new WeakMap<Context, Host>()

function hostOf({ root }: Context): Host {
  const host = hosts.get(root) ?? { listeners: new Set() }
  hosts.set(root, host)
  return host
}

function tell({ listeners }: Host): void {
  for (const listener of [...listeners]) listener()
}
