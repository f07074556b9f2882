import type { RendererFailureReason } from '../health/healthy-start.ts'
import type { FailedRendererBootReport } from '../health/renderer-boot-contract.ts'
import type { DesktopStartupFailureReason } from '../health/startup-contract.ts'

export type DesktopStartupFailureRoute = 'stderr-only' | 'protected-install-recovery' | 'startup-recovery'

/** Decided from state alone: error texts are diagnostics, never authority for what may be changed. */
export function routeDesktopStartupFailure(context: {
  appReady: boolean
  verifyingProtectedInstall: boolean
}): DesktopStartupFailureRoute {
  if (!context.appReady) return 'stderr-only'
  return context.verifyingProtectedInstall ? 'protected-install-recovery' : 'startup-recovery'
}

/** The page did not start, or did not say so in time. */
export class RendererStartupFailure extends Error {
  override readonly name = 'RendererStartupFailure'
  readonly reason: RendererFailureReason

  constructor(reason: RendererFailureReason, report: FailedRendererBootReport) {
    super(
      [
        `Renderer entries did not activate: ${report.plugins.join(', ')}. This does not identify the responsible plugin.`,
        report.error ?? 'Underlying cause is undetermined.',
        ...(report.failures ?? []).map(({ id, message }) => `${id}: ${message}`),
      ].join('\n'),
    )
    this.reason = reason
  }
}

export function lifecycleStartupFailureReason(
  cause: unknown,
  runtime: { rendererBootFailureReason: RendererFailureReason | undefined },
): DesktopStartupFailureReason {
  if (cause instanceof RendererStartupFailure) return cause.reason
  return runtime.rendererBootFailureReason ?? 'startup-failed'
}
