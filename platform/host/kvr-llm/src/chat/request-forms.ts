/** What of a request can be put in several ways: each with its forms from the usual one to the plainest. */
const FORMS = {
  images: ['shown', 'never'],
  /** Whether calls are signed: as they came, also those of other models, or not at all. */
  signatures: ['own', 'every', 'never'],
  /** The same for the thoughts behind an answer. */
  thoughts: ['own', 'every', 'never'],
  limit: ['max_tokens', 'max_completion_tokens', 'never'],
  effort: ['named', 'never'],
  callIds: ['own', 'plain'],
  schemas: ['whole', 'plain'],
  /** Whether results name their tool. */
  resultNames: ['unasked', 'every', 'never'],
  /** Where the user says what a system would, the model knows only the two of them. */
  system: ['system', 'user'],
  /** What stands in the place of words where an answer is nothing but calls. */
  silence: ['null', 'empty', 'words'],
  stream: ['asked', 'never'],
  /** "told" are the calls that were made: as words, while new ones are still possible. */
  tools: ['offered', 'told', 'never'],
} as const

type Field = keyof typeof FORMS

export type RequestForms = { readonly [F in Field]: (typeof FORMS)[F][number] }

/** How a refusal names each of them. The first that fits is tried first. */
const NAMES: Record<Field, RegExp> = {
  images: /^(?=.*(\b(image|vision|multimodal)|modalit))(?=.*(support|cannot|can't|not enabled|unable))/is,
  signatures: /thought_?signature/i,
  thoughts: /reasoning(_content|_details)?\b/i,
  limit: /max_(completion_)?tokens/i,
  effort: /effort/i,
  callIds: /call.?id/i,
  schemas: /additional.?properties|schema|parameters/i,
  resultNames: /\bname\b/i,
  system: /\bsystem\b/i,
  silence: /\bcontent\b|\bempty\b/i,
  stream: /\bstream/i,
  tools: /tool|function/i,
}

const FIELDS = Object.keys(FORMS) as Field[]
const COSTLY: readonly Field[] = ['images', 'stream', 'tools']

export const USUAL_FORMS = Object.fromEntries(FIELDS.map((field) => [field, FORMS[field][0]])) as RequestForms

/** What a refusal names. Where that is more, it repeats the request. */
export function fieldsIn(refusal: string): readonly Field[] {
  const named = FIELDS.filter((field) => NAMES[field].test(refusal))
  return named.length > 3 ? [] : named
}

/** The next forms of what a refusal names. */
export function* formsAfter(refusal: string, forms: RequestForms): Generator<RequestForms> {
  for (const field of fieldsIn(refusal)) {
    const known: readonly string[] = FORMS[field]
    for (const form of known.slice(known.indexOf(forms[field]) + 1)) yield { ...forms, [field]: form }
  }
}

/** The plainest form of everything that no user would miss. */
export function plainForms(forms: RequestForms): RequestForms {
  const plain = FIELDS.filter((field) => !COSTLY.includes(field)).map((field) => [field, FORMS[field].at(-1)])
  return { ...forms, ...Object.fromEntries(plain) }
}
