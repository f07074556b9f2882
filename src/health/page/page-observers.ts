import type { Surface, SurfaceEvidence } from '../interaction-contract.ts'

const CONTROLS = 'button, input, textarea, [contenteditable="true"], [role="button"], iframe'

/**
 * Tells of every uncaught error. It runs in the page's own script world, where errors still have their
 * stacks, and is sent there as text: it may use nothing but its argument and what a page offers.
 */
export function observePageErrors(send: (evidence: SurfaceEvidence) => void): void {
  const tell = (message: unknown, stack: unknown) =>
    send({ event: 'error', message: String(message).slice(0, 1024), stack: String(stack ?? '').slice(0, 8192) })
  addEventListener('error', ({ target, message, error, filename, lineno, colno }) => {
    // Elements tell of files that they could not load by an event of the same name.
    if (target !== window) return
    tell(message, error instanceof Error ? error.stack : filename && `${filename}:${lineno}:${colno}`)
  })
  addEventListener('unhandledrejection', ({ reason }) => {
    if (reason instanceof Error) tell(reason.message, reason.stack)
  })
}

/** Tells whenever something else is in sight: the sign-in, the workspace, or nothing that could be used. */
export function observeRendererSurface(send: (evidence: SurfaceEvidence) => void): void {
  const ended = new AbortController()
  const { signal } = ended
  const visibleSurface = surfaceFinder()
  let last: Surface | undefined
  let isPending = false
  const check = () => {
    isPending = false
    if (signal.aborted || document.hidden) return
    const surface = visibleSurface()
    if (surface === last) return
    last = surface
    send({ event: 'surface', surface })
  }
  const schedule = () => {
    if (isPending || document.hidden) return
    isPending = true
    requestAnimationFrame(check)
  }
  const observer = new MutationObserver(schedule)
  observer.observe(document, {
    subtree: true,
    childList: true,
    attributeFilter: ['class', 'style', 'hidden', 'aria-busy'],
  })
  addEventListener('resize', schedule, { signal })
  document.addEventListener(
    'visibilitychange',
    () => {
      last = undefined
      schedule()
    },
    { signal },
  )
  addEventListener(
    'pagehide',
    () => {
      observer.disconnect()
      ended.abort()
    },
    { signal },
  )
  schedule()
}

/** Answers what is in sight. The page changes with every frame, so it looks first at what it found the last time. */
function surfaceFinder(): () => Surface {
  let control: Element | undefined
  const hasControls = (root: Element) => {
    if (!control || !root.contains(control) || !isShown(control))
      control = [...root.querySelectorAll(CONTROLS)].find(isShown)
    return control !== undefined
  }
  return () => {
    const signIn = document.querySelector('.kvrVlqLogin')
    if (signIn && isShown(signIn)) return signIn.ariaBusy !== 'true' && hasControls(signIn) ? 'login' : 'empty'
    const frame = document.querySelector('.kvrDesktopFrame')
    return frame && isShown(frame) && hasControls(frame) ? 'workspace' : 'empty'
  }
}

function isShown(element: Element): boolean {
  return (
    element.getClientRects().length > 0 && element.checkVisibility({ opacityProperty: true, visibilityProperty: true })
  )
}
