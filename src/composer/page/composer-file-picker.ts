/*
 * Adds one entry behind a bare "@" that lets the user choose a file, uploads it into the session's
 * working directory and puts a reference to it in the draft. The installer registers the texts and
 * the input source; a pick starts addFile, which goes on in the background while the pick is
 * already answered as handled. Both share the closure's disposal flag, which addFile reads again
 * after its waits. The span of the pick is carried through to the end and handed over with the
 * reference, and the outcome is told through the composer's notices.
 */
import type {} from '@kestrove-ai/kvr-api-remotes/client'
import type { PageContext, Translate } from '@kestrove-ai/kvr-client'
import type { Language } from '@kestrove-ai/kvr-client-locale'
import type {} from '@kestrove-ai/kvr-client-locale/client'
import type {} from '@kestrove-ai/kvr-client-ui-conversation/client'
import type { InputPick, InputSource } from '@kestrove-ai/kvr-client-ui-input-trigger/client'
import { messageOf } from '../../common/message-of.ts'
import { createBrowserFilePicker, type FilePicker } from './browser-file-picker.ts'
import { formatFileMention } from './file-mention.ts'
import { type Request, resolveSessionCwd, safeUploadName, uploadPath, uploadWorkspaceFile } from './workspace-upload.ts'

export const COMPOSER_FILE_PICKER_SOURCE = 'desktop-add'
export const COMPOSER_FILE_PICKER_LOCALE_NAMESPACE = 'desktop.composer.add'
export const PICK_ONE_FILE = 'pick-one-file'

const en = {
  'section.add': 'Add',
  'candidate.files': 'Open file',
  'status.adding': 'Adding {name}…',
  'status.done': 'Added {name}',
  'error.invalidName': 'This filename cannot be added',
  'error.upload': 'Failed to add file: {message}',
  'error.stale': 'The file was added to {path}, but the draft changed. Type @ again to reference it.',
}

/**
 * The Record type makes a missing language or key a compile error. Placeholders such as {path}
 * must keep their names in each language, since addFile fills them by name.
 */
const TEXTS: Record<Language, typeof en> = {
  zh: {
    'section.add': '添加',
    'candidate.files': '打开文件',
    'status.adding': '正在添加 {name}…',
    'status.done': '已添加 {name}',
    'error.invalidName': '不能添加此文件名',
    'error.upload': '添加文件失败：{message}',
    'error.stale': '文件已添加到 {path}，但输入内容已变化；请重新输入 @ 引用它。',
  },
  en,
  ja: {
    'section.add': '追加',
    'candidate.files': 'ファイルを開く',
    'status.adding': '{name} を追加しています…',
    'status.done': '{name} を追加しました',
    'error.invalidName': 'このファイル名は追加できません',
    'error.upload': 'ファイルを追加できませんでした：{message}',
    'error.stale':
      'ファイルは {path} に追加されましたが、入力内容が変わりました。もう一度 @ を入力して参照してください。',
  },
  es: {
    'section.add': 'Añadir',
    'candidate.files': 'Abrir archivo',
    'status.adding': 'Añadiendo {name}…',
    'status.done': '{name} añadido',
    'error.invalidName': 'No se puede añadir un archivo con este nombre',
    'error.upload': 'No se pudo añadir el archivo: {message}',
    'error.stale': 'El archivo se añadió en {path}, pero el texto ha cambiado. Escribe @ de nuevo para mencionarlo.',
  },
  fr: {
    'section.add': 'Ajouter',
    'candidate.files': 'Ouvrir un fichier',
    'status.adding': 'Ajout de {name}…',
    'status.done': '{name} ajouté',
    'error.invalidName': 'Un fichier de ce nom ne peut pas être ajouté',
    'error.upload': 'Le fichier n’a pas pu être ajouté\u00a0: {message}',
    'error.stale':
      'Le fichier a été ajouté dans {path}, mais le texte a changé. Saisissez de nouveau @ pour le mentionner.',
  },
  de: {
    'section.add': 'Hinzufügen',
    'candidate.files': 'Datei öffnen',
    'status.adding': '{name} wird hinzugefügt…',
    'status.done': '{name} hinzugefügt',
    'error.invalidName': 'Eine Datei mit diesem Namen kann nicht hinzugefügt werden',
    'error.upload': 'Die Datei konnte nicht hinzugefügt werden: {message}',
    'error.stale':
      'Die Datei liegt jetzt unter {path}, aber der Text hat sich geändert. Geben Sie erneut @ ein, um sie zu nennen.',
  },
  ru: {
    'section.add': 'Добавить',
    'candidate.files': 'Открыть файл',
    'status.adding': '{name} добавляется…',
    'status.done': '{name} добавлен',
    'error.invalidName': 'Файл с таким именем нельзя добавить',
    'error.upload': 'Не удалось добавить файл: {message}',
    'error.stale': 'Файл добавлен в {path}, но текст изменился. Введите @ ещё раз, чтобы сослаться на него.',
  },
  pt: {
    'section.add': 'Adicionar',
    'candidate.files': 'Abrir arquivo',
    'status.adding': 'Adicionando {name}…',
    'status.done': '{name} adicionado',
    'error.invalidName': 'Um arquivo com este nome não pode ser adicionado',
    'error.upload': 'Não foi possível adicionar o arquivo: {message}',
    'error.stale': 'O arquivo foi adicionado em {path}, mas o texto mudou. Digite @ novamente para mencioná-lo.',
  },
}

interface Dependencies {
  picker?: FilePicker
  request?: Request
  makeBatchId?: () => string
}

interface Adding extends Required<Dependencies> {
  ctx: PageContext
  t: Translate<typeof en>
  isDisposed: () => boolean
}

/** Offers, behind a bare "@", to copy a file into the conversation's folder and to speak of it in the text. */
export function installComposerFilePicker(ctx: PageContext, dependencies: Dependencies = {}): () => void {
  let isDisposed = false
  let isRunning = false
  const t = ctx.locale.bind<typeof en>(COMPOSER_FILE_PICKER_LOCALE_NAMESPACE)
  // Given dependencies are spread after the defaults and so replace them, while ctx, t and
  // isDisposed come last and cannot be replaced.
  const adding: Adding = {
    picker: createBrowserFilePicker(),
    request: (path, options) => fetch(path, options),
    // The call stays wrapped in a function because randomUUID fails when it is detached from
    // crypto.
    makeBatchId: () => crypto.randomUUID(),
    ...dependencies,
    ctx,
    t,
    // A function and not the value, so that addFile sees the flag change while it waits.
    isDisposed: () => isDisposed,
  }
  const source: InputSource = {
    trigger: '@',
    name: COMPOSER_FILE_PICKER_SOURCE,
    order: -100,
    showGroupTitle: false,
    candidates: (_session, { query, quoted, signal }) =>
      signal.aborted || query || quoted
        ? []
        : [{ name: t('candidate.files'), section: t('section.add'), icon: 'file', value: PICK_ONE_FILE }],
    onPick(pick) {
      if (pick.candidate.value !== PICK_ONE_FILE) return undefined
      // A second pick during a running one is still answered as handled but starts nothing, so one
      // installation has at most one dialog or upload at a time.
      if (!isDisposed && !isRunning) {
        isRunning = true
        void addFile(adding, pick).finally(() => {
          isRunning = false
        })
      }
      return 'handled'
    },
    codec: { clipboardText: (mention) => mention, serialize: (mention) => mention },
  }

  // The texts go in first; when registering the source throws, they are taken out again, so that a
  // failed installation leaves none behind.
  const removeTexts = ctx.locale.register(COMPOSER_FILE_PICKER_LOCALE_NAMESPACE, TEXTS)
  let removeSource: () => void
  try {
    removeSource = ctx.inputTriggers.registerSource(source)
  } catch (error) {
    removeTexts()
    throw error
  }
  return () => {
    // A second call does nothing, so neither registration is removed twice.
    if (isDisposed) return
    isDisposed = true
    removeSource()
    removeTexts()
  }
}

async function addFile(adding: Adding, { session: { sessionId }, span }: InputPick): Promise<void> {
  const { ctx, t, picker, request, makeBatchId, isDisposed } = adding
  // Without an argument the scope is looked up at the moment of the call, which lets the catch
  // block reach the composer that exists then.
  const composerOf = (scope = ctx.sessions.scope(sessionId)) => scope && ctx.get('conversation')?.input(scope)
  try {
    const file = await picker.pickOne()
    // Looked up only after the dialog has closed, since the session may have ended while it was
    // open.
    const scope = ctx.sessions.scope(sessionId)
    const composer = composerOf(scope)
    if (isDisposed() || !file || !scope || !composer) return
    const { name } = file
    if (!safeUploadName(name)) return composer.notify('error', t('error.invalidName'))
    const path = uploadPath(makeBatchId(), name)
    composer.notify('info', t('status.adding', { name }))
    const known = ctx.sessions.list.getSnapshot().byId[sessionId]?.cwd
    const cwd = await resolveSessionCwd(sessionId, known, request)
    // Compares the scope object and not just the id: a session that has got a new scope under the
    // same id counts as gone.
    const isGone = () => isDisposed() || ctx.sessions.scope(sessionId) !== scope
    if (isGone()) return
    await uploadWorkspaceFile({ sessionId, cwd, relativePath: path }, file, request)
    // The file is already uploaded here; leaving now skips only the reference and the notice.
    if (isGone()) return
    const mention = formatFileMention({ path, kind: 'file' })
    if (!mention) throw new Error('uploaded path cannot be represented as a file reference')
    const reference = {
      source: COMPOSER_FILE_PICKER_SOURCE,
      ref: mention,
      label: name,
      appearance: 'file',
      clipboardText: mention,
      attachedPath: path,
    } as const
    // Only an exact true means that the reference was taken. After any other answer the file stays
    // where it was uploaded, and the notice names its path so that the user can refer to it by
    // hand.
    if (scope.bail('slash/input-insert-reference', { span, reference }) === true)
      composer.notify('info', t('status.done', { name }))
    else composer.notify('error', t('error.stale', { path }))
  } catch (error) {
    if (!isDisposed()) composerOf()?.notify('error', t('error.upload', { message: t(messageOf(error)) }))
  }
}
