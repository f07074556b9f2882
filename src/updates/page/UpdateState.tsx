/*
 * Turns the last view and the page's own busy and failure marks into one message with its buttons.
 * `stateOf` settles on a single state by a fixed order of precedence, and `show` draws it. Nothing
 * is remembered here except the element that takes the focus; every press goes to a callback of
 * the parent, whose new props lead to the next state.
 */
import type { SlotProps } from '@kestrove-ai/kvr-client'
import { Button } from '@kestrove-ai/kvr-client-ui-primitives'
import type { ReactNode } from 'react'
import { useRef } from 'react'
import type { DesktopUpdatesView } from '../updates-contract.ts'
import type { Texts } from './texts.ts'
import { percentOf } from './update-progress.ts'

/**
 * These names are also halves of text keys: `${failed}Failed` gives checkFailed, downloadFailed or
 * installFailed. A new operation needs such a text too.
 */
export type UpdateOperation = 'check' | 'download' | 'install'

interface Props extends Pick<SlotProps<Texts>, 't'> {
  /**
   * Undefined until the first reading or command has brought one.
   */
  view: DesktopUpdatesView | undefined
  busy: UpdateOperation | 'load' | undefined
  /** What the user asked for last, if it has. */
  failed: UpdateOperation | undefined
  /**
   * The latest reading failed. It counts only when there is nothing better to show.
   */
  readFailed: boolean
  /** The user doesn't want to hear about the found release now. */
  dismissed: boolean
  onCheck: () => void
  /**
   * Downloads, or installs where the application can't download by itself; the parent decides.
   */
  onConfirm: () => void
  onInstall: () => void
  onCancel: () => void
  onLater: () => void
}

/** How things stand, and what can be done about it. */
export function UpdateState(props: Props) {
  const { t, view, busy, failed, dismissed } = props
  const place = useRef<HTMLDivElement>(null)
  /** What is pressed here goes away with its state; the keyboard waits in its place for the next one. */
  const act = (work: () => void) => () => {
    // The focus moves while the button still exists. The element has tabIndex -1, so code can
    // focus it without making it a tab stop.
    place.current!.focus({ preventScroll: true })
    work()
  }
  const primary = { look: 'primary', className: 'kvrDesktopUpdates__button--primary' } as const
  // With version 2.0.0 this gives 'Update ready v2.0.0'; without a version the empty part is
  // filtered out and no space is left behind.
  const titled = (key: string) => [t(key), view?.latestVersion && `v${view.latestVersion}`].filter(Boolean).join(' ')
  const problem = (key: string) => <p role="alert">{t(key)}</p>

  const show = (): ReactNode => {
    switch (stateOf(props)) {
      case 'unavailable':
        return <p role="status">{t('unavailable')}</p>
      case 'checking':
        return <p role="status">{t('checking')}</p>
      case 'up-to-date':
        return (
          <p role="status" className="kvrDesktopUpdates__status--ok">
            {t('upToDate')}
          </p>
        )
      case 'downloading':
        return (
          <div role="status">
            <h3>{titled('downloading')}</h3>
            {view?.progress && <ProgressBar label={t('downloading')} percent={percentOf(view.progress)} />}
            <Button onClick={act(props.onCancel)}>{t('cancelDownload')}</Button>
          </div>
        )
      // Only a failed install is told here; a failure remembered from a check or download says
      // nothing about a release that is ready.
      case 'ready':
        return (
          <div role="status">
            <h3>{titled('readyTitle')}</h3>
            <p>{t('readyBody')}</p>
            {failed === 'install' && problem('installFailed')}
            <Button {...primary} busy={busy === 'install'} onClick={act(props.onInstall)}>
              {t(busy === 'install' ? 'checking' : 'installNow')}
            </Button>
          </div>
        )
      // `stateOf` has already sorted out a running check or download, so what still disables these
      // buttons is an install or the first reading.
      case 'available':
        return (
          <div role="status">
            <h3>{titled('availableTitle')}</h3>
            {!dismissed && <p>{t('availableBody')}</p>}
            {failed && problem(`${failed}Failed`)}
            <Button {...primary} disabled={Boolean(busy)} onClick={act(props.onConfirm)}>
              {t(view?.canDownload ? 'downloadNow' : 'openDownload')}
            </Button>
            {!dismissed && (
              <Button disabled={Boolean(busy)} onClick={act(props.onLater)}>
                {t('later')}
              </Button>
            )}
          </div>
        )
      case 'failed': {
        // The application also checks and downloads by itself.
        const isDownload = (failed ?? view?.failure) === 'download'
        return (
          <div>
            {problem(isDownload ? 'downloadFailed' : 'checkFailed')}
            <Button disabled={Boolean(busy)} onClick={act(isDownload ? props.onConfirm : props.onCheck)}>
              {t('retry')}
            </Button>
          </div>
        )
      }
      // Reached when there is nothing to say, as with an idle view. The element around it stays,
      // so the focus isn't lost.
      default:
        return null
    }
  }
  return (
    <div ref={place} className="kvrDesktopUpdates__state" tabIndex={-1}>
      {show()}
    </div>
  )
}

/**
 * The order of these lines is the rule. Ready comes first, so an install under way keeps its
 * button; available comes before the failures, so a refused download is told beside the release it
 * was for.
 */
function stateOf({ view, busy, failed, readFailed }: Props) {
  const phase = view?.phase
  if (phase === 'unavailable' || phase === 'ready') return phase
  if (phase === 'checking' || busy === 'check' || (!view && busy === 'load')) return 'checking'
  if (phase === 'downloading' || busy === 'download') return 'downloading'
  if (phase === 'available') return phase
  // What was found earlier doesn't answer a check that could not be made.
  if (failed || phase === 'error') return 'failed'
  if (phase === 'up-to-date') return phase
  // A failed reading shows only without a view or with one such as idle; an earlier up-to-date is
  // kept.
  return readFailed ? 'failed' : undefined
}

/**
 * Doesn't limit `percent`; `percentOf` does that before. 41.26 is announced as 41 and drawn 41.3%
 * wide.
 */
function ProgressBar({ label, percent }: { label: string; percent: number }) {
  return (
    <div
      className="kvrDesktopUpdates__progress"
      role="progressbar"
      aria-label={label}
      aria-valuemin={0}
      aria-valuemax={100}
      aria-valuenow={Math.round(percent)}
    >
      <div style={{ width: `${percent.toFixed(1)}%` }} />
    </div>
  )
}
