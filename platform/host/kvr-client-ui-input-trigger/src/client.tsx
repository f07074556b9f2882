import { accept, HOST_AWAY, mentionOf, type RemoteAnswer } from '@kestrove-ai/kvr-api-remotes'
import type { SessionBinding } from '@kestrove-ai/kvr-api-remotes/client'
import type { PageContext } from '@kestrove-ai/kvr-client'
import { createSnapshotStore, type ExternalStore } from '@kestrove-ai/kvr-client-store'
import { type CommandUi, createCommands } from './commands.ts'

export type { Command, CommandUi } from './commands.ts'

/** Offers something while the user types a word that begins with `trigger`. */
export interface InputSource {
  trigger: string
  name: string
  /** Position of its candidates among those of others, ascending. */
  order?: number
  /** False leaves the candidates without the headings of their sections. */
  showGroupTitle?: boolean
  candidates(
    session: SessionBinding,
    request: InputRequest,
  ): readonly InputCandidate[] | Promise<readonly InputCandidate[]>
  /** Answers "handled" when it changes the text itself; else the candidate's name takes the place of the word. */
  onPick?(pick: InputPick): 'handled' | undefined
  /** With one, a candidate stands in the text as a reference. */
  codec?: ReferenceCodec
}

/** What a reference is as text, on the clipboard and in the message that the agent reads. */
export interface ReferenceCodec {
  clipboardText(ref: string): string
  serialize(ref: string): string
  /** Finds the references again in a message that was sent. */
  find?(text: string): readonly WrittenReference[]
}

/** A reference in words, as it stands in a text. */
export interface WrittenReference extends Pick<InputReference, 'ref' | 'label' | 'appearance'> {
  start: number
  words: string
}

/** Something that the text speaks of, shown by its name. */
export interface InputReference {
  /** The name of the source whose codec knows its text. */
  source: string
  ref: string
  label: string
  appearance?: 'file' | 'folder'
  /** Stands for the reference where its source is gone. */
  clipboardText: string
  /** The file or folder, where the user has attached it by hand: this lets the agent read it. */
  attachedPath?: string
}

export interface InputRequest {
  /** What stands behind the trigger. */
  query: string
  /** The word began with a quote and may hold blanks. */
  quoted: boolean
  signal: AbortSignal
}

export interface InputCandidate {
  name: string
  icon?: 'file' | 'folder'
  section?: string
  value: string
}

export interface InputPick {
  session: SessionBinding
  candidate: InputCandidate
  span: InputSpan
}

/** A piece of the text as it was at one moment. A reference counts as one character. */
export interface InputSpan {
  start: number
  end: number
  draftRev: number
}

export interface InputTriggers {
  readonly sources: ExternalStore<readonly InputSource[]>
  registerSource(source: InputSource): () => void
}

declare module '@kestrove-ai/kvr-client' {
  interface PageServices {
    inputTriggers: InputTriggers
    commandUi: CommandUi
  }
}

declare module '@kestrove-ai/ravlin' {
  interface Events {
    /**
     * Asked in a conversation's own scope: puts a reference in the place of the span, unless the text has
     * changed. Without a label it is only text.
     */
    'slash/input-insert-reference': (request: {
      span: InputSpan
      reference: InputReference | { clipboardText: string }
    }) => boolean
  }
}

/** References to files: each is the mention of its path, "@" and the path, in quotes where that holds a blank. */
const createFileReferences = (ctx: PageContext): InputSource => ({
  trigger: '@',
  name: 'reference',
  async candidates({ sessionId }, { query, signal }) {
    const answer: RemoteAnswer<string[]> = (await ctx.get('remote.files')?.find(sessionId, query, signal)) ?? HOST_AWAY
    return accept(answer).map((path) => ({ name: path, icon: 'file', value: mentionOf(path) }))
  },
  codec: { clipboardText: (mention) => mention, serialize: (mention) => mention, find: findFiles },
})

/** Only files that people have added: "@" and a word may be anything, and a mail address is none of them. */
function findFiles(text: string): WrittenReference[] {
  const mentions = text.matchAll(/(?<![\p{sc=Latin}\p{N}._%+/@-])@(?:"([^"\n]+)"|(\S*[^\s\p{P}]))/gu)
  return Array.from(mentions).flatMap(({ 0: words, 1: quoted, 2: plain, index }) => {
    const path = (quoted ?? plain)!
    const label = path.split(/[\\/]/).at(-1)
    if (!label || !/^(?:[a-z]:)?[\\/]|^\.velquarin\/attachments\//i.test(path)) return []
    return { start: index, words, ref: words, label, appearance: 'file' }
  })
}

export function apply(ctx: PageContext): void {
  const { commandUi, source: commands } = createCommands()
  const sources = createSnapshotStore<readonly InputSource[]>([commands, createFileReferences(ctx)])
  ctx.provide('commandUi', commandUi)
  ctx.provide('inputTriggers', {
    sources,
    registerSource(source) {
      sources.set([...sources.getSnapshot(), source].sort((left, right) => (left.order ?? 0) - (right.order ?? 0)))
      return () => sources.set(sources.getSnapshot().filter((other) => other !== source))
    },
  })
}
