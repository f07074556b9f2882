import { createSnapshotStore } from '@kestrove-ai/kvr-client-store'
import { Button } from '@kestrove-ai/kvr-client-ui-primitives'
import { type FormEvent, useEffect, useEffectEvent, useId, useRef, useState } from 'react'
import { DESKTOP_GLOBAL_MEMORY_MAX_LENGTH, isGlobalMemoryTooLong } from '../global-memory-contract.ts'
import type { GroupProps } from './DesktopSettingsSection.tsx'
import { Group } from './settings-controls.tsx'

/** What was typed and neither saved nor discarded. It outlives this page of the settings, and the window too. */
const unsaved = createSnapshotStore<string | null>(null, { persist: 'kvr.desktop.memory-draft' })
/** What the memory said when that was begun. */
const before = createSnapshotStore<string | null>(null, { persist: 'kvr.desktop.memory-before' })

/** The text that every model request carries. */
export function GlobalMemorySettings({ t, api, busy, restarting, run }: GroupProps) {
  const id = useId()
  const field = useRef<HTMLTextAreaElement>(null)
  const [draft, setDraft] = useState(() => unsaved.getSnapshot() ?? '')
  const kept = useRef('')
  /** What somebody else has written meanwhile. */
  const [other, setOther] = useState<string>()
  const [state, setState] = useState<'loading' | 'unreadable' | 'unchanged' | 'changed' | 'saved' | 'not-saved'>(
    'loading',
  )
  const writable = state !== 'loading' && state !== 'unreadable'
  const dirty = state === 'changed' || state === 'not-saved'

  const load = useEffectEvent(async () => {
    try {
      const current = await api.readGlobalMemory()
      const typed = unsaved.getSnapshot()
      kept.current = (typed === null ? undefined : before.getSnapshot()) ?? current
      setDraft(typed ?? current)
      setState(typed === null ? 'unchanged' : 'changed')
    } catch (cause) {
      console.warn('kvr-plugin-desktop: settings page: global memory:', cause)
      setState('unreadable')
    }
  })
  useEffect(() => void load(), [])

  const save = async (event: FormEvent) => {
    event.preventDefault()
    if (!dirty || busy || restarting || isGlobalMemoryTooLong(draft)) return
    setState('changed')
    setOther(undefined)
    let current = kept.current
    const saved = await run('memory', async () => {
      current = await api.readGlobalMemory()
      if (current === kept.current) await api.writeGlobalMemory(draft)
    })
    if (!saved) {
      // One that can't even be read any more, as somebody has made it too long, can't be saved by another try either.
      await api.readGlobalMemory().then(
        () => setState('not-saved'),
        () => setState('unreadable'),
      )
      return
    }
    if (current !== kept.current) {
      keep(current)
      setOther(current)
      return
    }
    setState('saved')
    kept.current = draft
    unsaved.set(null)
    // The button has nothing to save now, and would take the focus with it.
    field.current?.focus({ preventScroll: true })
  }

  const keep = (text: string) => {
    kept.current = text
    before.set(text)
  }

  const change = (text: string) => {
    before.set(kept.current)
    const isOther = text !== kept.current
    unsaved.set(isOther ? text : null)
    setDraft(text)
    setState(isOther ? 'changed' : 'unchanged')
  }

  return (
    <Group title={t('globalMemoryTitle')} intro={t('globalMemoryIntro')}>
      {state === 'unreadable' && <p className="kvrDesktopSettings__notice">{t('readOnly')}</p>}
      {state === 'loading' && <p role="status">{t('globalMemoryLoading')}</p>}
      <p className="kvrDesktopSettings__notice">{t('globalMemoryPrivacy')}</p>
      <form onSubmit={save}>
        <label htmlFor={id}>{t('globalMemoryLabel')}</label>
        <textarea
          ref={field}
          id={id}
          rows={8}
          maxLength={DESKTOP_GLOBAL_MEMORY_MAX_LENGTH}
          placeholder={t('globalMemoryPlaceholder')}
          value={draft}
          disabled={!writable || restarting}
          readOnly={busy !== undefined}
          onChange={(event) => change(event.target.value)}
        />
        <div className="kvrDesktopSettings__actions">
          <Button
            type="submit"
            look="primary"
            busy={busy === 'memory'}
            disabled={!dirty || restarting || (busy !== undefined && busy !== 'memory')}
          >
            {t(busy === 'memory' ? 'globalMemorySaving' : 'globalMemorySave')}
          </Button>
          {dirty && (
            <Button
              look="quiet"
              disabled={busy !== undefined || restarting}
              onClick={() => {
                change(kept.current)
                setOther(undefined)
                field.current?.focus({ preventScroll: true })
              }}
            >
              {t('globalMemoryDiscard')}
            </Button>
          )}
          <small>
            {draft.length} / {DESKTOP_GLOBAL_MEMORY_MAX_LENGTH}
          </small>
        </div>
        {other !== undefined && (
          <>
            <p role="alert">{t('globalMemoryChanged')}</p>
            <p className="kvrDesktopSettings__notice">{other}</p>
          </>
        )}
        {state === 'not-saved' && <p role="alert">{t('globalMemorySaveFailed')}</p>}
        {state === 'saved' && (
          <p role="status" className="kvrDesktopSettings__done">
            {t('globalMemorySaved')}
          </p>
        )}
      </form>
    </Group>
  )
}
