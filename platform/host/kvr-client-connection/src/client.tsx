import type { HostInformation, RemoteAnswer } from '@kestrove-ai/kvr-api-remotes'
import type { PageContext } from '@kestrove-ai/kvr-client'
import type { ExternalStore } from '@kestrove-ai/kvr-client-store'
import { createSnapshotStore } from '@kestrove-ai/kvr-client-store'
import type { ModelsRemote, SessionsRemote, SettingsRemote, WorkspacesRemote } from '@kestrove-ai/kvr-session'
import { showDamagedFiles } from './damaged-files.tsx'
import type { LinkState } from './host-link.ts'
import { HostLink } from './host-link.ts'
import { RemoteDirectory } from './remote-directory.ts'

declare module '@kestrove-ai/kvr-client' {
  interface PageServices {
    connection: Connection
    remote: Remote
  }
}

declare global {
  /** Opened by the index page itself, with what came before anybody listened. */
  var __KVR_CONNECTION__: { socket: WebSocket; heard: MessageEvent[] } | undefined
}

declare module '@kestrove-ai/ravlin' {
  interface Events {
    /** The host can be reached again after an interruption; watched streams have begun anew. */
    'connection/reset': () => void
  }
}

export interface Connection {
  /** The page comes from this machine. */
  readonly isLoopback: boolean
  /** "connecting" only until the first attempt has ended. */
  readonly state: ExternalStore<LinkState>
}

/** The host's remotes by name. Each one is also a service, `remote.<name>`, that plugins can wait for. */
export interface Remote {
  readonly $host: HostInformation
  /** Hears a stream, from its whole state on, and again from there after every interruption. */
  $watch<T = any>(name: string, stream: string, args: unknown[], listener: (data: T) => void): () => void
  sessions: RemoteMethods<SessionsRemote>
  workspaces: RemoteMethods<WorkspacesRemote>
  settings: RemoteMethods<SettingsRemote>
  models: RemoteMethods<ModelsRemote>
  [name: string]: any
}

/** The methods of a remote as the page calls them; a signal as last argument cancels the call. */
export type RemoteMethods<T> = {
  [K in keyof T]: T[K] extends (...args: infer P) => infer R
    ? (...args: [...P, signal?: AbortSignal]) => Promise<RemoteAnswer<Awaited<R>>>
    : never
}

export async function apply(ctx: PageContext): Promise<void> {
  const state = createSnapshotStore<LinkState>('connecting')
  const firstAttempt = new Promise<void>((resolve) => state.subscribe(resolve))
  const directory = new RemoteDirectory(ctx)
  ctx.provide('connection', { isLoopback: /^(localhost|127\..*|\[::1\])$/.test(location.hostname), state })
  ctx.effect(() => {
    const link = new HostLink(openSocket, {
      host: (host, remotes) => directory.update(link, host, remotes),
      state(next) {
        const reset = next === 'connected' && state.getSnapshot() === 'disconnected'
        state.set(next)
        if (reset) ctx.emit('connection/reset')
      },
    })
    const wake = () => {
      if (!document.hidden) link.wake()
    }
    document.addEventListener('visibilitychange', wake)
    window.addEventListener('online', wake)
    return () => {
      document.removeEventListener('visibilitychange', wake)
      window.removeEventListener('online', wake)
      link.close()
    }
  }, 'host connection')
  showDamagedFiles(ctx)
  // Plugins that need a remote would count as left behind if the page's start ended before this.
  await firstAttempt
}

function openSocket(): WebSocket {
  const opened = globalThis.__KVR_CONNECTION__
  globalThis.__KVR_CONNECTION__ = undefined
  if (!opened || opened.socket.readyState > WebSocket.OPEN)
    return new WebSocket(new URL('/_kvr/connection', location.href))
  const { socket, heard } = opened
  // Before anything else that the socket brings.
  queueMicrotask(() => {
    for (const event of heard) socket.onmessage?.(event)
  })
  return socket
}
