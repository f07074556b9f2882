/*
 * Queues the copies that the stream `list` of the remote `damagedFiles` tells of, and shows a
 * toast for the first of them. `done` drops that one, which brings up the next. Watching and
 * showing wait for different services and meet only in the store `copies`, so a copy that comes
 * before `slots` and `locale` are there waits in it.
 */
import type { PageContext, SlotProps } from '@kestrove-ai/kvr-client'
import type { Language } from '@kestrove-ai/kvr-client-locale'
import { createSnapshotStore } from '@kestrove-ai/kvr-client-store'
import { Toast, WarningIcon } from '@kestrove-ai/kvr-client-ui-primitives'

/** Long enough to find it after a start. */
const SHOWN_MS = 60_000

/** Says, one after the other, which files of the host were damaged and where a copy of each is kept. */
export function showDamagedFiles(ctx: PageContext): void {
  const copies = createSnapshotStore<readonly string[]>([])
  // Takes the shown copy off the front: ['a', 'b'] becomes ['b']. An empty list stays empty.
  const done = () => copies.set(copies.getSnapshot().slice(1))
  const add = ({ copy }: { copy: string }) => copies.set([...copies.getSnapshot(), copy])
  ctx.inject(['remote.damagedFiles'], (scope) => {
    scope.effect(() => scope.remote.$watch('damagedFiles', 'list', [], add), 'damaged files')
  })
  ctx.inject(['slots', 'locale'], (scope) => {
    scope.effect(() => scope.locale.register('damaged-files', dictionaries), 'damaged files: texts')
    const options = { name: 'shell.overlay', id: 'damaged-files', locale: 'damaged-files' }
    // The component gets the store `copies` as the hook `useCopies`, and so draws again when the
    // list changes.
    const register = () =>
      scope.slots.register({ ...options, inject: () => ({ done, hooks: { copies } }) }, DamagedFile)
    scope.effect(() => scope.slots.inject('shell.overlay', register), 'damaged files: notice')
  })
}

type Props = SlotProps<Texts> & { done: () => void; useCopies: () => readonly string[] }

function DamagedFile({ t, done, useCopies }: Props) {
  const [copy] = useCopies()
  if (copy === undefined) return null
  const close = { label: t('close'), onClick: done, prefix: ' ' }
  // Another key means another Toast to React, so the next copy does not take over the state of the
  // last one.
  return (
    <Toast
      key={copy}
      text={t('damaged', { copy })}
      icon={<WarningIcon />}
      holdMs={SHOWN_MS}
      actions={[close]}
      onDone={done}
    />
  )
}

const en = { damaged: 'Some saved data was damaged, and only what could be read is there. The file is kept as {copy}.' }

/**
 * The English texts set the keys, so a language that lacks `damaged` does not compile.
 */
type Texts = typeof en

const dictionaries: Record<Language, Texts> = {
  zh: { damaged: '部分已保存的数据损坏，只恢复了可读取的内容。原文件已另存为 {copy}。' },
  en,
  ja: {
    damaged: '保存データの一部が破損しており、読み取れた内容だけを復元しました。元のファイルは {copy} にあります。',
  },
  es: { damaged: 'Algunos datos guardados estaban dañados y solo queda lo legible. El archivo se conserva en {copy}.' },
  fr: {
    damaged: 'Des données étaient endommagées ; seul ce qui est lisible est là. Le fichier est conservé : {copy}.',
  },
  de: { damaged: 'Gespeicherte Daten waren beschädigt; nur Lesbares ist noch da. Die Datei liegt nun hier: {copy}.' },
  ru: { damaged: 'Часть данных повреждена, доступно только то, что удалось прочитать. Файл сохранён как {copy}.' },
  pt: { damaged: 'Alguns dados estavam danificados e só resta o que é legível. O arquivo foi salvo em {copy}.' },
}
