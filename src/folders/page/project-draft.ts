import { useState } from 'react'
import type { DesktopCreateProjectRequest } from '../../../client-packages/workspace/model/workspace-folders-contract.ts'
import { messageOf } from '../../common/message-of.ts'
import type { DesktopDirectorySelection } from './directory-picker.ts'
import { pathOfDropped, singleDroppedDirectory } from './dragged-directory.ts'

/** What the dialog asks of the system, and of the page. */
export interface ProjectFolders {
  /** Says what the host has said in the user's language. */
  translate(said: string): string
  pickDirectory(): Promise<DesktopDirectorySelection | null>
  validateDirectory(path: string): Promise<boolean>
}

interface Options extends ProjectFolders {
  commit: DesktopCreateProjectRequest['commit']
  /** Aborted when the dialog has closed: what still comes is of no interest. */
  closed: AbortSignal
  onCreated: (workspace: { workspaceId: string }) => void
}

type Phase = 'idle' | 'picking' | 'validating' | 'creating'

const UNREADABLE = 'Velquarin 无法读取这个文件夹路径'

/** A project on its way: a name, a folder, and one piece of work at a time. */
export function useProjectDraft({ pickDirectory, validateDirectory, translate, commit, closed, onCreated }: Options) {
  const [title, setTitle] = useState({ text: '', isTyped: false })
  const [directory, setDirectory] = useState<DesktopDirectorySelection>()
  const [phase, setPhase] = useState<Phase>('idle')
  const [failure, setFailure] = useState<string>()
  const canCreate = phase === 'idle' && title.text.trim() !== '' && directory !== undefined

  async function attempt(first: Phase, work: () => Promise<void>): Promise<void> {
    setPhase(first)
    setFailure(undefined)
    try {
      await work()
    } catch (error) {
      setFailure(translate(messageOf(error)))
    }
    setPhase('idle')
  }

  async function accept({ path, name }: DesktopDirectorySelection): Promise<void> {
    if (!path.trim() || !name.trim()) throw new Error(UNREADABLE)
    setPhase('validating')
    if (!(await validateDirectory(path))) throw new Error('该文件夹位置不受支持，请选择其他文件夹')
    setDirectory({ path, name })
    // The user never has to type a title twice.
    setTitle((before) => (before.isTyped ? before : { text: name, isTyped: false }))
  }

  const refuse = () => setFailure('请只拖入一个文件夹')

  return {
    title: title.text,
    directory,
    phase,
    failure,
    canCreate,
    refuse,
    rename(text: string) {
      setTitle({ text, isTyped: text.trim() !== '' })
      setFailure(undefined)
    },
    pick: () =>
      attempt('picking', async () => {
        const selection = await pickDirectory()
        if (selection && !closed.aborted) await accept(selection)
      }),
    drop(data: DataTransfer) {
      const folder = singleDroppedDirectory(data, { allowAmbiguous: true })
      if (!folder) return refuse()
      void attempt('validating', async () => accept({ path: await pathOfDropped(folder), name: folder.name }))
    },
    create: () =>
      attempt('creating', async () => {
        onCreated(await commit({ path: directory!.path, title: title.text.trim() }))
      }),
  }
}
