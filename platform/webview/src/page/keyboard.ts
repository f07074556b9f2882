import type { ProtocolSession } from '../browser/protocol.ts'

const CODES: Record<string, number> = { '0': 48, '=': 187, '-': 189, a: 65, c: 67, v: 86, x: 88 }

/** Presses a key together with the system's modifier for commands. `editing` is what it does to text besides. */
export async function pressCommand(session: ProtocolSession, key: string, editing?: string) {
  const isMac = process.platform === 'darwin'
  const code = /[a-z]/.test(key) ? `Key${key.toUpperCase()}` : undefined
  const details = { key, code, windowsVirtualKeyCode: CODES[key], nativeVirtualKeyCode: CODES[key] }
  for (const type of ['rawKeyDown', 'keyUp'])
    await session.send('Input.dispatchKeyEvent', {
      ...details,
      type,
      modifiers: isMac ? 4 : 2,
      commands: editing && type === 'rawKeyDown' ? [editing] : undefined,
    })
}
