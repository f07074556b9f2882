import { hash } from 'node:crypto'

/** Admits values into generated files and the environment: each is one line, and not nothing. */
export function assertScriptValues(owner: 'command runtime' | 'terminal', values: Record<string, string>): void {
  for (const [label, value] of Object.entries(values)) {
    if (!value) throw new Error(`kvr-plugin-desktop: ${owner} ${label} must not be empty`)
    if (/[\0\r\n]/.test(value)) {
      throw new Error(`kvr-plugin-desktop: ${owner} ${label} must not contain NUL or newlines`)
    }
  }
}

/** One word of a POSIX shell, whatever it holds. */
export function quoteSh(value: string): string {
  return `'${value.replaceAll("'", `'"'"'`)}'`
}

/**
 * `cmd.exe` reads a batch file in the system's code page, so Chinese paths would arrive as something else. This is
 * where such a text stands in the environment; nothing for one that arrives.
 */
export function batchVariable(value: string): string | undefined {
  if (/^[\x20-\x7e]*$/.test(value)) return undefined
  return `VLQ_COMMAND_TEXT_${hash('sha256', value).slice(0, 12).toUpperCase()}`
}

/** One argument on the command line of a batch file. */
export function quoteBatchWord(value: string): string {
  return `"${escapeBatchText(value, 'arguments')}"`
}

/** A value for a `set "NAME=…"` line, which quotes the whole assignment. */
export function escapeBatchSetValue(value: string): string {
  return escapeBatchText(value, 'environment values')
}

function escapeBatchText(value: string, what: string): string {
  if (/["\r\n]/.test(value)) {
    throw new Error(`kvr-plugin-desktop: pnpm runtime Windows ${what} must not contain quotes or newlines`)
  }
  const variable = batchVariable(value)
  return variable ? `%${variable}%` : value.replaceAll('%', '%%')
}
