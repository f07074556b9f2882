/*
 * Pulls folder launches from the desktop bridge and turns each into a workspace with a new
 * session. Installation waits for the loader, then subscribes to the bridge and to the connection;
 * both only wake a single loop, which takes launches until the bridge has none or the page is not
 * ready. Each launch taken is answered through complete, with an error text if it failed. One
 * abort signal, shared by the loop and the steps of opening, marks the end of the page.
 */
import type {} from '@kestrove-ai/kvr-api-remotes/client'
import type { PageContext } from '@kestrove-ai/kvr-client'
import type {} from '@kestrove-ai/kvr-client-connection/client'
import type {} from '@kestrove-ai/kvr-client-locale/client'
import type {} from '@kestrove-ai/kvr-client-ui-workspace/client'
import { showConversation } from '../../../client-packages/workspace/model/show-conversation.ts'
import { messageOf } from '../../common/message-of.ts'
import type { DesktopFolderLaunch, DesktopFolderOpenBridge } from '../folder-open-contract.ts'

const INTERRUPTED = 'Workspace opening interrupted; please drop the folder again.'
const CLOSED = 'Workspace opened, but its view was closed. Open it from the sidebar.'
/** The main process refuses a longer one, and would wait for another answer. */
const MAX_ERROR_LENGTH = 16_384

type Services = Pick<PageContext, 'sessions' | 'workspaces' | 'connection' | 'locale' | 'get'>

/** Opens the folders that the system hands to the application, once everything on the page has had its start. */
export function installDesktopFolderOpen(ctx: Services & Pick<PageContext, 'loader'>): () => void {
  // Needed when disposal falls into the wait for the loader: the timer has fired by then, and
  // release still does nothing.
  let disposed = false
  let release = () => {}
  const timer = setTimeout(async () => {
    try {
      await ctx.loader.await()
      if (!disposed) release = takeFolderLaunches(ctx)
    } catch (error) {
      console.error('Native folder-open client initialization failed', error)
    }
  })
  return () => {
    disposed = true
    clearTimeout(timer)
    release()
  }
}

/** Takes one folder after the other while the host can be reached; each gets an answer. */
function takeFolderLaunches(ctx: Services): () => void {
  const { connection } = ctx
  const bridge = window.kvrDesktopFolderOpen
  if (!bridge) return () => undefined
  const page = new AbortController()
  // Asked before each launch is taken, so that during a lost connection the launches stay with the
  // bridge.
  const isReady = () => !page.signal.aborted && connection.state.getSnapshot() === 'connected'
  let busy = false
  let woken = false

  async function wake(): Promise<void> {
    woken = true
    if (busy) return
    busy = true
    try {
      // Cleared before the look, not after it. If a wake arrives while next() is about to answer
      // null, the flag is set again and the loop is started once more below, so that launch is not
      // left lying.
      do woken = false
      while (isReady() && (await openNext(ctx, bridge!, page.signal)))
    } catch (error) {
      console.error('Native folder open failed', error)
    }
    busy = false
    if (woken) void wake()
  }

  const releases = [bridge.onAvailable(wake), connection.state.subscribe(wake)]
  void wake()
  return () => {
    page.abort()
    // Emptying the list as it is walked makes a second call harmless.
    for (const release of releases.splice(0)) release()
  }
}

/** Answers whether there was one. */
async function openNext(ctx: Services, bridge: DesktopFolderOpenBridge, page: AbortSignal): Promise<boolean> {
  const launch = await bridge.next()
  if (!launch) return false
  let failure: string | undefined
  try {
    await open(ctx, launch, page)
  } catch (error) {
    // Translated first and cut afterwards, so that the limit holds for the text that is really
    // sent.
    failure = ctx.locale.bind('common')(messageOf(error)).slice(0, MAX_ERROR_LENGTH)
  }
  // Outside the try: a failure to deliver the answer ends the loop in wake and is logged there,
  // instead of being taken for a failure to open.
  await bridge.complete(launch.id, failure)
  return true
}

async function open(ctx: Services, launch: DesktopFolderLaunch, page: AbortSignal): Promise<void> {
  if (page.aborted) throw new Error(INTERRUPTED)
  if ('error' in launch) throw new Error(launch.error)
  const { workspaceId } = await ctx.workspaces.create({ path: launch.path })
  // An abort does not interrupt the calls themselves, so the signal is read again after each wait.
  // How far the work had come decides which text is sent.
  if (page.aborted) throw new Error(INTERRUPTED)
  const sessionId = await ctx.sessions.create({ workspaceId })
  if (page.aborted) throw new Error(CLOSED)
  showConversation(() => {
    if (!page.aborted) ctx.get('uiWorkspace')?.openSession(sessionId)
  })
}
