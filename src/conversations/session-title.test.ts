/*
 * Loads the title plugin into a context of small fake services and checks the titles that come out
 * and the requests that reach the model. The helper titler collects what the plugin registers,
 * feeds the model's answers from a list and returns functions that call the registered provider.
 * The tests go from plain messages through annotation markup and the byte limit to the projection
 * that covers up old titles.
 */
import type { LlmChunk, LlmRequest } from '@kestrove-ai/kvr-llm'
import type { SessionEvent, SessionProjection, SessionTitleProvider } from '@kestrove-ai/kvr-session'
import { Context } from '@kestrove-ai/ravlin'
import { expect, test } from 'vitest'
import { folderReferenceText } from '../common/folder-reference-contract.ts'
import { summarizeAnnotationPrompt } from './annotation-title.ts'
import * as plugin from './session-title.ts'

/**
 * The count is a text of its own, independent of how many instructions follow, so that tests can
 * give counts that are malformed or do not match.
 */
const batch = (count: string, ...instructions: string[]) =>
  `<visual_annotations count="${count}">${instructions
    .map(
      (text, index) =>
        `<visual_annotation index="${index}">\n元素：&lt;h1&gt;\n修改要求：${text}\n</visual_annotation>`,
    )
    .join('')}</visual_annotations>`

/** The plugin beside a model that gives these answers. */
async function titler(answers: LlmChunk[][], config: object = {}) {
  const root = new Context()
  const warnings: string[] = []
  root.logger.exporter({ export: ({ type, content }) => void (type === 'warn' && warnings.push(content.join(' '))) })
  const requests: LlmRequest[] = []
  const projections: SessionProjection[] = []
  let provider: SessionTitleProvider | undefined
  root.provide('sessions', {} as never)
  root.provide('sessionProjections', { register: (one: SessionProjection) => projections.push(one) } as never)
  root.provide('sessionTitle', {
    register: (one: SessionTitleProvider) => {
      provider = one
    },
  } as never)
  root.provide('agentDefaultModel', { require: () => ({ provider: 'p', model: 'm' }) } as never)
  root.provide('llm', {
    // The plugin takes the first effort offered, which is why the requests below say low.
    resolveModel: async () => ({ reasoningEfforts: ['low', 'high'] }),
    async *stream(request: LlmRequest) {
      requests.push(request)
      // Each request uses up one answer; once none is left, the stream is empty.
      yield* answers.shift() ?? []
    },
  } as never)
  await root.plugin(plugin, { targetWords: 6, targetCjkCharacters: 12, ...config } as never)
  const name = async (text: string, signal = new AbortController().signal) =>
    (await provider!.generate({ messages: [{ seq: 3, text }], signal })).title
  const preview = (text: string) => provider!.preview!(text)
  // The provider is registered while the plugin loads or not at all, so this tells whether
  // automatic titles are on.
  return { name, preview, requests, projections, warnings, isAutomatic: provider !== undefined }
}

const says = (text: string, kind: 'stop' | 'max-tokens' = 'stop'): LlmChunk[] => [
  { type: 'block-start', index: 0, kind: 'text' },
  { type: 'delta', index: 0, text },
  { type: 'finish', kind },
]

test('a model names a conversation after its first message, in one plain line', async () => {
  // In turn: the first line with text wins and is trimmed; the thoughts go and the bold around the
  // whole line with them; bold around single words stays, as the outer stars are no pair; blank
  // text is an error.
  const { name, requests } = await titler(
    ['\n  Tea and cake\r\nmore', '<think>\nTea?\n</think>\n\n**Tea**', '**Tea** and **cake**', ' \n'].map((text) =>
      says(text),
    ),
  )
  // A count of 0 does not make a batch of annotations, so the message reaches the model as it was
  // written.
  const message = 'Make "tea" <visual_annotations count="0"></visual_annotations>'
  expect([await name(message), await name('a'), await name('a')]).toEqual([
    'Tea and cake',
    'Tea',
    '**Tea** and **cake**',
  ])
  expect(requests[0]).toMatchObject({
    reasoningEffort: 'low',
    system: expect.stringContaining('Aim for about 6 words in non-CJK languages or 12 CJK characters.'),
    messages: [
      {
        content: [
          {
            text: `Generate the session title from this JSON array of human messages:\n${JSON.stringify([{ seq: 3, text: message }])}`,
          },
        ],
      },
    ],
  })
  await expect(name('a')).rejects.toThrow('title model produced no text')
})

test('until then a folder that its first words speak of has its name there', async () => {
  const { preview } = await titler([])
  const [docs, plans] = ['/home/ann/my "docs"', 'C:\\plans\\'].map(folderReferenceText)
  // The last part of each path stands in for the whole reference, with its quotes kept and the
  // closing backslash gone.
  expect(preview(`Compare ${docs} ${plans} please`)).toBe('Compare my "docs" plans please')
})

test('annotations are named by what they ask for, and their markup never names anything', async () => {
  const prompt = `改一下 &amp;lt;首页 ${batch('2', '标题大一点', '')} ${batch('1', '换成&lt;b&gt;蓝色&lt;/b&gt;', '居中', '加粗')}`
  // The 3 is the sum of the declared counts, 2 and 1, although the second batch holds three
  // instructions. The empty instruction and the last one are absent, tags are taken out, and the
  // escaped entity is decoded one level only.
  const summary = '网页修改 · 3 条批注：改一下 &lt;首页；标题大一点；换成蓝色；居中'
  // The first answer is used. The second speaks of markup and the third was cut short, so both
  // give way to the summary, but only the third is a failure and leaves a warning.
  const { name, requests, warnings } = await titler([
    says('首页修改'),
    says('About visual_selection'),
    says('首页', 'max-tokens'),
  ])
  expect(await name(prompt)).toBe('首页修改')
  expect(requests[0]!.messages[0]!.content).toMatchObject([
    { text: expect.stringContaining(`[{"seq":3,"text":"${summary}"}]`) },
  ])
  expect([await name(prompt), await name(prompt)]).toEqual([summary, summary])
  expect(warnings).toEqual([
    'annotation title generation failed; keeping the instruction summary: title output must finish with text only',
  ])
  // An abort has to reach the caller rather than end in the summary, and the model is not asked:
  // the count of requests stays at three.
  await expect(name(prompt, AbortSignal.abort(new Error('gone')))).rejects.toThrow('gone')
  expect(requests).toHaveLength(3)
  for (const plain of [
    batch('0', 'a'),
    batch('01', 'a'),
    batch('9'.repeat(17), 'a'),
    '<visual_annotations count="1">',
  ]) {
    expect(summarizeAnnotationPrompt(plain), plain).toBeUndefined()
  }
})

test('the model gets as much of a summary as it may, and is not asked with nothing', async () => {
  const text = `${'很'.repeat(9)}"👍`
  // The bytes of the prompt around an empty text, so that room below counts the message alone.
  const frame = Buffer.byteLength(
    'Generate the session title from this JSON array of human messages:\n[{"seq":3,"text":""}]',
  )
  // Nine characters of 3 bytes, an escaped quote of 2 and an emoji of 4 make 33. With 32 the whole
  // emoji goes, with 28 the quote too, and 2 bytes do not hold even one character.
  const kept = (room: number) => plugin.fitAnnotationTitleMessage({ seq: 3, text }, frame + room)?.text
  expect([kept(33), kept(32), kept(28), kept(3), kept(2)]).toEqual([
    text,
    text.slice(0, 10),
    text.slice(0, 9),
    '很',
    undefined,
  ])
  // Ten bytes are fewer than the prompt itself needs, so the summary becomes the title without a
  // request.
  const { name, requests } = await titler([], { maxInputBytes: 10 })
  expect([await name(batch('1', '居中')), requests]).toEqual(['网页修改 · 1 条批注：居中', []])
})

test('a title that is markup has better words, unless the user wrote it', async () => {
  // The projection is registered even though automatic titles are off.
  const { projections, isAutomatic } = await titler([], { automaticEnabled: false })
  expect(isAutomatic).toBe(false)
  const [{ follow }] = projections as [SessionProjection]
  const titled = (title: string, kind: string) =>
    follow('before', { type: 'session/title', data: { title, source: { kind } } } as SessionEvent)
  // Escaped markup, as an old title may contain it; the 4 is read from its count.
  const markup = ' &lt;visual_annotations count=&quot;4&quot;&gt; and more'
  // The same markup from a user gives null, which leaves that title as it is.
  expect([titled(markup, 'automatic'), titled(markup, 'user'), titled('Tea', 'automatic')]).toEqual([
    '网页修改 · 4 条批注',
    null,
    null,
  ])
  expect(follow('before', { type: 'turn/start' } as SessionEvent)).toBe('before')
  await expect(titler([], { targetWords: 0 })).rejects.toThrow('title length targets must be positive integers')
})
