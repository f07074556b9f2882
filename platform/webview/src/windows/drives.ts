import { systemCalls } from './system-calls.ts'

/** The roots of all drives, also of those that are not ready. */
export async function allDrives(): Promise<string[]> {
  const { drives } = await systemCalls()
  const letters = drives()
  return Array.from({ length: 26 }, (_, index) => index)
    .filter((index) => letters & (1 << index))
    .map((index) => `${String.fromCharCode(65 + index)}:\\`)
}
