import { maskSecrets } from './mask-secrets.ts'

const NPM_CREDENTIAL =
  /((?:_authToken|_auth|_password)["']?\s*[:=]\s*)(?:"(?:[^"\\\r\n]|\\.)*"|'(?:[^'\\\r\n]|\\.)*'|[^\s,;]+)/gi
const TERMINAL_SEQUENCE = /\u001b\[[0-?]*[ -/]*[@-~]/g
const CONTROL_CHARACTER = /[\u0000-\u0008\u000b\u000c\u000e-\u001f\u007f]/g

/** The end of a program's output on one line, without secrets. */
export function diagnosticTail(text: string, maxCharacters = 2048): string {
  // The cut comes last: half of a credential would no longer be recognised.
  return maskSecrets(
    text.replace(NPM_CREDENTIAL, '$1[redacted]').replace(TERMINAL_SEQUENCE, '').replace(CONTROL_CHARACTER, ''),
  )
    .replace(/\s+/g, ' ')
    .slice(-maxCharacters)
    .trim()
}
