/** The parts of a start, in their order; a failure is named by the one that it ended in. */
export const STARTUP_STAGES = [
  'runtime-ready',
  'shell-environment',
  'runtime-bootstrap',
  'profile-selection',
  'install-recovery',
  'profile-composition',
  'host-boot',
  'renderer-startup',
  'health-commit',
] as const

export type DesktopStartupStage = (typeof STARTUP_STAGES)[number]

export const STARTUP_FAILURE_REASONS = ['startup-failed', 'renderer-failed', 'renderer-timeout'] as const

export type DesktopStartupFailureReason = (typeof STARTUP_FAILURE_REASONS)[number]
