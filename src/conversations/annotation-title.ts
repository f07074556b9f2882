import { normalizeSessionTitle } from '@kestrove-ai/kvr-session'

/** What the visual editor puts into a prompt: marked places of a page, each with what to change there. */
const BATCH = /<visual_annotations\s+count="([1-9]\d*)">([\s\S]*?)<\/visual_annotations>/g
const BATCH_START = /^<visual_annotations\s+count="([1-9]\d*)">/
const ITEM = /<visual_annotation\s+index="\d+">([\s\S]*?)<\/visual_annotation>/g
const INSTRUCTION = /^修改要求：(.*)$/m
const MOST_INSTRUCTIONS = 3

/** A prompt with annotations in words that can name it; nothing for any other prompt. */
export function summarizeAnnotationPrompt(prompt: string): string | undefined {
  let count = 0
  const instructions: string[] = []
  const prose = prompt.replace(BATCH, (_batch, digits, items: string) => {
    if (!Number.isSafeInteger(Number(digits))) return ''
    count += Number(digits)
    for (const [, item] of items.matchAll(ITEM)) {
      if (instructions.length === MOST_INSTRUCTIONS) break
      const instruction = plainText(INSTRUCTION.exec(item!)?.[1] ?? '')
      if (instruction) instructions.push(instruction)
    }
    return ' '
  })
  if (!count) return undefined
  const detail = [plainText(prose), ...instructions].filter(Boolean).join('；')
  return normalizeSessionTitle(`${nameOf(count)}${detail && `：${detail}`}`, 1024)
}

/** Better words for a title that is markup itself. */
export function legacyAnnotationTitle(title: string): string | null {
  const count = Number(BATCH_START.exec(decodeXmlText(title).trimStart())?.[1])
  return Number.isSafeInteger(count) ? nameOf(count) : null
}

const nameOf = (count: number) => `网页修改 · ${count} 条批注`

function plainText(fragment: string): string {
  return normalizeSessionTitle(decodeXmlText(fragment).replace(/<[^>]*>?/g, ''), 512)
}

function decodeXmlText(text: string): string {
  return (
    text
      .replaceAll('&lt;', '<')
      .replaceAll('&gt;', '>')
      .replaceAll('&quot;', '"')
      .replaceAll('&apos;', "'")
      // Last, or what was escaped twice would lose both.
      .replaceAll('&amp;', '&')
  )
}
