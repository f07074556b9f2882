/** A Windows status code only means something by its bit pattern, so both forms are written. */
export function formatDesktopExitCode(code: number | undefined): string {
  if (code === undefined) return 'unknown'
  return `${code} / 0x${(code >>> 0).toString(16).padStart(8, '0')}`
}

const UNEXPECTED_EXITS = [
  'abnormal-exit',
  'crashed',
  'killed',
  'oom',
  'launch-failed',
  'integrity-failure',
  'memory-eviction',
]

/** Whether a process that ended so has crashed. */
export function unexpectedProcessExit(reason: string): boolean {
  return UNEXPECTED_EXITS.includes(reason)
}
