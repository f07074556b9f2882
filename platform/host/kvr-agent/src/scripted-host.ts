import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import path from 'node:path'
import type { RemoteMethod, RemoteStream } from '@kestrove-ai/kvr-api-remotes'
import { createUserMessage } from '@kestrove-ai/kvr-llm'
import { Context } from '@kestrove-ai/ravlin'
import { onTestFinished, vi } from 'vitest'
import type { Reply } from '../../kvr-llm/src/scripted-endpoint.ts'
import { scriptedEndpoint } from '../../kvr-llm/src/scripted-endpoint.ts'
import { loadHost } from './test-host.ts'

/** For tests: a home of its own, and a scripted endpoint that is the model of every host started in it. */
export async function scriptedHome(...replies: Reply[]) {
  const home = mkdtempSync(path.join(tmpdir(), 'agent-'))
  const endpoint = await scriptedEndpoint(...replies)
  vi.stubEnv('KVR_HOME', path.join(home, 'kvr'))
  vi.stubEnv('KVR_LLM_BASE_URL', endpoint.baseUrl)
  vi.stubEnv('KVR_LLM_MODEL', 'scripted')
  vi.stubEnv('KVR_LLM_API_KEY', 'secret-key')
  onTestFinished(() => {
    endpoint.close()
    vi.unstubAllEnvs()
    rmSync(home, { recursive: true })
  })
  return { home, endpoint }
}

export interface PageRemote {
  call(method: string, ...args: unknown[]): Promise<any>
  /** Everything that the stream has sent so far. */
  watch(stream: string, ...args: unknown[]): any[]
}

/** For tests: a host, and its remotes as a page calls them. */
export async function startHost(options?: { asks?: boolean }) {
  const root = new Context()
  const remotes = new Map<string, PageRemote>()
  root.provide('remotes', {
    register(name: string, methods: Record<string, RemoteMethod>, streams: Record<string, RemoteStream> = {}) {
      remotes.set(name, {
        call: async (method, ...args) => methods[method]!({ signal: new AbortController().signal }, ...args),
        watch: (stream, ...args) => {
          const sent: unknown[] = []
          streams[stream]!((data) => sent.push(structuredClone(data)), ...args)
          return sent
        },
      })
      return () => remotes.delete(name)
    },
  })
  await loadHost(root, options)
  onTestFinished(() => root.fiber.dispose())
  return { root, remote: (name: string) => remotes.get(name)! }
}

/** For tests: what the user says to an agent. */
export function said(text: string) {
  return createUserMessage({ content: [{ type: 'text', text }], source: { kind: 'user' } })
}
