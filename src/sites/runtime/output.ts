import type { SubprocessHandle } from '@kestrove-ai/kvr-subprocess'
import { messageOf } from '../../common/message-of.ts'

const MAX_MESSAGE_LENGTH = 300
const MAX_PROCESS_DIAGNOSTIC_BYTES = 4_096

export function failureMessage(cause: unknown): string {
  const message = messageOf(cause)
  return message.length > MAX_MESSAGE_LENGTH ? `${message.slice(0, MAX_MESSAGE_LENGTH - 3)}...` : message
}

/** A failure with the last that its process has said. */
export function processFailureMessage(handle: SubprocessHandle, base: string): string {
  const blocks = (['stderr', 'stdout'] as const).flatMap((stream) => {
    const tail = lastBytes(collectedText(handle, stream))
    return tail ? [`${stream}:\n${tail}`] : []
  })
  return [base, ...blocks].join('\n\n')
}

/** What Astro has last said of a page that it could not make. */
export function pageError(handle: SubprocessHandle): string | undefined {
  const output = `${collectedText(handle, 'stdout')}\n${collectedText(handle, 'stderr')}`
  return [...output.matchAll(/\[ERROR\] (.+)/g)].at(-1)?.[1]
}

export function collectedText(handle: SubprocessHandle, stream: 'stdout' | 'stderr'): string {
  return handle.collected[stream]?.readFrom(0).text ?? ''
}

/** The end of a text in whole characters. */
function lastBytes(text: string): string {
  const bytes = Buffer.from(text.replaceAll('\0', '').trim())
  let start = bytes.length - MAX_PROCESS_DIAGNOSTIC_BYTES
  if (start <= 0) return bytes.toString()
  while ((bytes[start]! & 0xc0) === 0x80) start++
  return `...${bytes.toString('utf8', start)}`
}
