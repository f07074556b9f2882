import { maskSecrets } from './mask-secrets.ts'

const MAX_CHARACTERS = 2048

const NPM_CREDENTIAL =
  /((?:_authToken|_auth|_password)["']?\s*[:=]\s*)(?:"(?:[^"\\\r\n]|\\.)*"|'(?:[^'\\\r\n]|\\.)*'|[^\s,;]+)/gi
export const TERMINAL_SEQUENCE = /\u001b\[[0-?]*[ -/]*[@-~]/g
export const CONTROL_CHARACTER = /[\u0000-\u0008\u000b\u000c\u000e-\u001f\u007f]/g

/** The end of a program's output on one line, without secrets. */
export function diagnosticTail(text: string): string {
  return withoutSecrets(text).replace(/\s+/g, ' ').slice(-MAX_CHARACTERS).trim()
}

/** The same for people: line by line, without empty ones. */
export function outputTail(text: string, maxCharacters: number): string {
  return withoutSecrets(text)
    .replace(/\s*\n\s*/g, '\n')
    .slice(-maxCharacters)
    .trim()
}

/** Comes before any cut: half of a credential would no longer be recognised. */
function withoutSecrets(text: string): string {
  return maskSecrets(
    text.replace(NPM_CREDENTIAL, '$1[redacted]').replace(TERMINAL_SEQUENCE, '').replace(CONTROL_CHARACTER, ''),
  )
}
