/*
 * Installs the attachments package for the composer alone and wraps its component, so that folders
 * and documents can become references in the draft while other files still go to the package.
 * Dropped files reach add through the package's onAddFiles, pasted ones through a listener on the
 * document, and add hands both to addDropped. Clicks on the file input are left to the folder
 * picker. The wrapper keeps the newest props, the shown input and the ownership of the last drop
 * in refs, because answers from the bridge may arrive after the component has changed.
 */
import type { PageContext, SlotOptions, Slots } from '@kestrove-ai/kvr-client'
import type { Language } from '@kestrove-ai/kvr-client-locale'
import type {} from '@kestrove-ai/kvr-client-locale/client'
import type { ConversationInput } from '@kestrove-ai/kvr-client-ui-conversation/client'
import type {} from '@kestrove-ai/kvr-client-ui-input-trigger/client'
import { type ComponentType, useEffect, useEffectEvent, useLayoutEffect, useRef } from 'react'
import type { ComposerAttachmentsProps } from '../../../client-packages/attachment/composer-attachments.tsx'
import { droppedDirectories } from '../../../client-packages/attachment/document-drop.ts'
import { attachmentPackage, withChanges } from '../../../client-packages/index.ts'
import type { DesktopFilePathBridge } from '../../folders/file-paths-contract.ts'
import { installComposerFolderPicker } from './composer-folder-picker.ts'
import { folderReferenceSource } from './composer-references.ts'
import { addDropped, type DropPlace } from './dropped-files.ts'

const LOCALE = 'desktop.composer.folder'

const en = {
  failed: 'Could not add the files or folders. Please try again.',
  stale: 'The input state changed. Please add the files or folders again.',
  added: 'Added {count} folder references. You can now describe your request.',
}

const TEXTS: Record<Language, typeof en> = {
  zh: {
    failed: '无法添加文件或文件夹，请重试。',
    stale: '输入状态已改变，请重新添加文件或文件夹。',
    added: '已添加 {count} 个文件夹引用，可继续输入需求。',
  },
  en,
  ja: {
    failed: 'ファイルやフォルダーを追加できませんでした。もう一度お試しください。',
    stale: '入力の状態が変わりました。ファイルやフォルダーをもう一度追加してください。',
    added: 'フォルダーへの参照を {count} 件追加しました。続けて依頼を入力できます。',
  },
  es: {
    failed: 'No se pudieron añadir los archivos o carpetas. Inténtalo de nuevo.',
    stale: 'El texto ha cambiado. Añade de nuevo los archivos o carpetas.',
    added: 'Referencias a carpetas añadidas: {count}. Ya puedes describir lo que necesitas.',
  },
  fr: {
    failed: 'Les fichiers ou dossiers n’ont pas pu être ajoutés. Réessayez.',
    stale: 'Le texte a changé. Ajoutez de nouveau les fichiers ou dossiers.',
    added: 'Références de dossiers ajoutées\u00a0: {count}. Vous pouvez maintenant décrire votre demande.',
  },
  de: {
    failed: 'Die Dateien oder Ordner konnten nicht hinzugefügt werden. Bitte versuchen Sie es erneut.',
    stale: 'Die Eingabe hat sich geändert. Bitte fügen Sie die Dateien oder Ordner noch einmal hinzu.',
    added: 'Hinzugefügte Ordner: {count}. Sie können jetzt beschreiben, worum es geht.',
  },
  ru: {
    failed: 'Не удалось добавить файлы или папки. Повторите попытку.',
    stale: 'Текст изменился. Добавьте файлы или папки ещё раз.',
    added: 'Добавлено ссылок на папки: {count}. Теперь опишите, что нужно сделать.',
  },
  pt: {
    failed: 'Não foi possível adicionar os arquivos ou pastas. Tente novamente.',
    stale: 'O texto mudou. Adicione os arquivos ou pastas novamente.',
    added: 'Referências a pastas adicionadas: {count}. Agora descreva o que você precisa.',
  },
}

const SLOT = 'conversation.input.attachments'
/** Marks what belongs to one conversation on the page. */
const CONVERSATION = '[data-conversation-content]'

/** Shows what a message carries, and lets its text speak of folders and documents that are dropped or picked. */
export function installComposerFolderDrop(ctx: PageContext): void {
  ctx.effect(() => ctx.locale.register(LOCALE, TEXTS), 'desktop: folder reference locale')
  ctx.effect(() => ctx.inputTriggers.registerSource(folderReferenceSource), 'desktop: folder reference source')
  // The package gets a context with the filtered slots, so what it registers there runs through
  // onlyComposer without any change to the package.
  attachmentPackage.apply(ctx.extend({ slots: onlyComposer(ctx) }) as PageContext)
}

/** The page's slots, which take only the attachments of the composer: the host shows the images of messages itself. */
function onlyComposer(ctx: PageContext): Slots {
  const { slots } = ctx
  const t = ctx.locale.bind<typeof en>(LOCALE)
  // Calling none gives a disposer that does nothing, so the caller can still clean up a
  // registration that was turned away.
  const none = () => () => undefined
  const register: Slots['register'] = (options, NativeAttachments) => {
    if (options.name !== SLOT) return none()
    const inject: SlotOptions['inject'] = (sessionId) => {
      // Without a session, or for one without a scope, folderInput is undefined; the wrapper then
      // installs no picker and takes no files.
      const scope = sessionId === undefined ? undefined : ctx.sessions.scope(sessionId)
      return {
        ...options.inject?.(sessionId),
        folderInput: scope && ctx.conversation.input(scope),
        folderNotice: (key: string, count?: number) => t(key, { count }),
      }
    }
    // The priority and inject come after the spread and replace the package's own; its inject
    // still runs inside the new one.
    return slots.register({ ...options, priority: -100, inject }, (props) => (
      <FolderDropAttachments
        {...props}
        NativeAttachments={NativeAttachments}
        bridge={window.__KVR_DESKTOP_FILE_PATH__}
      />
    ))
  }
  return withChanges(slots, {
    register,
    registerFactory: none,
    inject: (name: string, setup: () => () => void) => (name === SLOT ? slots.inject(name, setup) : none()),
  })
}

interface FolderDropProps extends ComposerAttachmentsProps {
  NativeAttachments: ComponentType<ComposerAttachmentsProps>
  bridge: DesktopFilePathBridge | undefined
  folderInput: ConversationInput | undefined
  folderNotice: DropPlace['notice']
}

/** The package's own attachments, except that what is dropped on another conversation is none of their business. */
export function FolderDropAttachments(props: FolderDropProps) {
  const { NativeAttachments, bridge, folderInput, folderNotice, ...rest } = props
  const wrapper = useRef<HTMLDivElement>(null)
  // Callbacks that outlive a render read the props from here. The layout effect below renews them
  // after each commit.
  const latest = useRef(props)
  const ownsDrop = useRef(false)
  const shown = useRef<ConversationInput>(undefined)
  useLayoutEffect(() => {
    latest.current = props
  })

  useEffect(() => {
    shown.current = folderInput
    // The package hears of the drop only afterwards.
    const note = ({ target }: DragEvent) => {
      // The whole window promises to take files, also what lies in no conversation.
      const place = target instanceof Element && target.closest(CONVERSATION)
      // A drop outside the conversations falls to the first one in the document: with a section
      // and an aside both marked, a drop on the body belongs to the section.
      ownsDrop.current = (place || document.querySelector(CONVERSATION)) === surfaceOf(wrapper.current)
    }
    document.addEventListener('drop', note, { capture: true })
    return () => {
      // Clearing this makes isCurrent false for a drop that is still being worked on when the
      // input changes or the component goes away.
      shown.current = undefined
      document.removeEventListener('drop', note, { capture: true })
    }
  }, [folderInput])

  useEffect(() => {
    if (!folderInput || !bridge) return
    return installComposerFolderPicker({
      // Asked at each click, so the wrapper's present place on the page counts and not the one at
      // installation.
      surface: () => surfaceOf(wrapper.current),
      input: folderInput,
      bridge,
      // The second condition turns away the answer of a dialog that was opened for an earlier
      // input.
      available: () => latest.current.canAcceptDrop && latest.current.folderInput === folderInput,
      // The picker hands on only images, having written folders as references itself, so the set
      // of directories is empty.
      addFiles: (files) => latest.current.onAddFiles(files, new Set()),
      notice: (key) => latest.current.folderNotice(key),
    })
  }, [folderInput, bridge])

  // The composer itself would send what is pasted, and a folder can't be sent.
  const onPaste = useEffectEvent((event: ClipboardEvent) => {
    const { clipboardData: data, target } = event
    // The listener hears pastes from the whole document, so the target must lie in the same
    // composer card as this wrapper.
    const isHere = wrapper.current?.closest('[data-composer-card]')?.contains(target as Node)
    if (!isHere || !props.canAcceptDrop || !folderInput) return
    // What comes with its text is pasted as text.
    if (!data?.files.length || data.types.includes('text/plain')) return
    event.preventDefault()
    event.stopPropagation()
    const files = [...data.files]
    // Must happen while the event still runs, since the browser withholds the clipboard data
    // afterwards.
    add(files, droppedDirectories(data, files))
  })
  useEffect(() => {
    // Attached once, yet the effect event sees the newest props. Capture runs it before the
    // handlers deeper in the page, which stopPropagation then keeps from handling the same files.
    document.addEventListener('paste', onPaste, { capture: true })
    return () => document.removeEventListener('paste', onPaste, { capture: true })
  }, [])

  const add: typeof props.onAddFiles = (files, directories) => {
    if (!latest.current.canAcceptDrop || !folderInput || !files.length) return
    // Without a bridge that can find the paths of folders, everything goes on to the package
    // unchanged.
    if (!bridge?.directoryPathsForFiles) return latest.current.onAddFiles(files, directories)
    const place: DropPlace = {
      input: folderInput,
      bridge,
      // Compares the input of this drop with the one shown now, so a drop cannot end up in a
      // conversation that was opened meanwhile.
      isCurrent: () => shown.current === folderInput,
      available: () => latest.current.canAcceptDrop,
      addFiles: (others) => latest.current.onAddFiles(others, directories),
      notice: folderNotice,
    }
    void addDropped(place, files, directories)
  }

  return (
    <div ref={wrapper} style={{ display: 'contents' }}>
      <NativeAttachments {...rest} onAddFiles={(files, directories) => ownsDrop.current && add(files, directories)} />
    </div>
  )
}

/**
 * Gives null for an element outside any conversation, and undefined when there is no element yet.
 */
function surfaceOf(element: Element | null): Element | null | undefined {
  return element?.closest(CONVERSATION)
}
