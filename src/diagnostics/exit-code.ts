/** A Windows status code only means something by its bit pattern, so both forms are written. */
export function formatDesktopExitCode(code: number): string {
  return `${code} / 0x${(code >>> 0).toString(16).padStart(8, '0')}`
}
