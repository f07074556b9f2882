/*
 * Shows why a start failed and what can be done about it. RecoveryPage reads the state from the
 * address, once at first and again on each PAGE_STATE_EVENT, and RecoveryView draws all of it from
 * that one object. Its controls navigate instead of changing the state here, so what follows from
 * a click also arrives through the address. useKeyboardPlace watches those changes to keep the
 * keyboard's place.
 */
import { useEffect, useRef, useState } from 'react'
import type { DesktopStartupRecoveryPageState as PageState } from '../../src/recovery/recovery-page-contract.ts'
import { needsDecision, PAGE_STATE_EVENT, RECOVERY_READY_TITLE } from '../../src/recovery/recovery-page-contract.ts'
import { NativeUiAlert, NativeUiAlertDescription, NativeUiAlertTitle } from '../kit/alert.tsx'
import { Control } from './control.tsx'
import { readPageState } from './page-state.ts'
import { Confirmation, HomeFilesSection, RecoverySections, Remedies } from './sections.tsx'
import { TEXTS } from './texts.ts'

/** Shows what its address says, which the main process changes in place. */
export function RecoveryPage() {
  // Passed as a function, so the address is decoded on the first drawing and not on each later
  // one.
  const [state, setState] = useState(() => readPageState(location.search))
  useEffect(() => {
    // Each reading parses a new object, so effects that depend on the state run even when its
    // content is the same.
    const read = () => setState(readPageState(location.search))
    addEventListener(PAGE_STATE_EVENT, read)
    return () => removeEventListener(PAGE_STATE_EVENT, read)
  }, [])
  return state ? <RecoveryView state={state} /> : <UnreadableState />
}

/**
 * Its texts are fixed in English, because the language is part of the state that couldn't be read.
 */
function UnreadableState() {
  return (
    <div className="unreadable">
      <NativeUiAlert variant="destructive">
        <NativeUiAlertTitle>Velquarin Recovery</NativeUiAlertTitle>
        <NativeUiAlertDescription>
          The recovery state could not be read. Quit and start Velquarin again.
        </NativeUiAlertDescription>
      </NativeUiAlert>
    </div>
  )
}

function RecoveryView({ state }: { state: PageState }) {
  const { locale, failureStage, failureDetail, snapshot, snapshotError, confirmation, notice, busy } = state
  const texts = TEXTS[locale]
  // An install that still needs a decision holds the restart back, unless the state says that it
  // is ready.
  const restartOffered = state.restartReady || !needsDecision(snapshot?.pendingInstall)
  const view = useKeyboardPlace(state)

  // Runs once the view is in the document, so the title doesn't change before there is something
  // to see, and not at all for an unreadable state.
  useEffect(() => {
    document.documentElement.lang = locale
    document.title = RECOVERY_READY_TITLE
  }, [locale])

  // While busy, the view is inert and a spinner takes the place of the sections. A confirmation
  // replaces them too, along with the remedies and home files, but leaves the bulk recovery,
  // notices and footer.
  return (
    <div className="recovery" ref={view} inert={busy}>
      <header>
        <h1>{texts.title}</h1>
        <p>{texts.lead}</p>
        {snapshot && (
          <p>
            {texts.currentProfile}: <strong>{snapshot.profileName}</strong>
          </p>
        )}
      </header>
      <main>
        <section>
          <h2>{texts.startupError}</h2>
          <p>
            {texts.failureStage}: {texts.stages[failureStage]}
          </p>
          <pre>{failureDetail}</pre>
          {!busy && !confirmation && <Remedies state={state} texts={texts} />}
        </section>
        {!busy && !confirmation && <HomeFilesSection state={state} texts={texts} />}
        {state.bulkRecoveryAvailable && !busy && (
          <section className="split">
            <div>
              <h2>{texts.bulk.title}</h2>
              <p>{texts.bulk.body}</p>
            </div>
            <Control action="disable-all">{texts.bulk.button}</Control>
          </section>
        )}
        {snapshotError !== undefined && (
          <NativeUiAlert variant="destructive">
            <NativeUiAlertTitle>{texts.plugins}</NativeUiAlertTitle>
            <NativeUiAlertDescription>{snapshotError}</NativeUiAlertDescription>
          </NativeUiAlert>
        )}
        {notice && (
          <NativeUiAlert variant={notice.tone === 'error' ? 'destructive' : notice.tone} tabIndex={-1} data-next>
            <NativeUiAlertTitle>{notice.title}</NativeUiAlertTitle>
            <NativeUiAlertDescription>{notice.body}</NativeUiAlertDescription>
          </NativeUiAlert>
        )}
        {busy ? (
          <section className="working" role="status">
            <span className="spinner" />
            {texts.working}
          </section>
        ) : confirmation ? (
          <Confirmation confirmation={confirmation} state={state} texts={texts} />
        ) : (
          <RecoverySections state={state} texts={texts} />
        )}
      </main>
      <footer>
        {restartOffered && (
          <Control
            action="restart"
            variant={state.restartReady ? 'default' : 'outline'}
            data-next={(state.restartReady && !confirmation) || undefined}
          >
            {texts.restart}
          </Control>
        )}
        <Control action="quit">{texts.quit}</Control>
      </footer>
    </div>
  )
}

/**
 * What was activated is often gone afterwards, and the keyboard's place with it: it goes on at the next thing to do.
 * Whatever changes by itself moves nothing.
 */
function useKeyboardPlace(state: PageState) {
  const view = useRef<HTMLDivElement>(null)
  // A ref, because noting a click must not draw again, and the note has to last until a later
  // state arrives.
  const acted = useRef(false)
  useEffect(() => {
    const act = () => {
      acted.current = true
    }
    const element = view.current!
    // Clicks bubble up to here from each control, and those made with the keyboard arrive as
    // clicks too.
    element.addEventListener('click', act)
    return () => element.removeEventListener('click', act)
  }, [])
  useEffect(() => {
    // The note outlasts the busy state: a click sets it, the busy state returns here, and the
    // state with the result uses it up. A change after that finds it false and moves nothing.
    if (state.busy || !acted.current) return
    acted.current = false
    // In document order a notice comes before a confirmation or the restart button. After a
    // success that allows a restart, the notice is scrolled into view and the restart button gets
    // the focus.
    const next = [...view.current!.querySelectorAll<HTMLElement>('[data-next]')]
    next[0]?.scrollIntoView({ block: 'nearest' })
    // The body is active when the focused element has been removed. If the focus is still on
    // something, it stays there.
    if (document.activeElement === document.body) next.at(-1)?.focus()
  }, [state])
  return view
}
