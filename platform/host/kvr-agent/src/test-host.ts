import * as agents from '@kestrove-ai/kvr-agent'
import * as approval from '@kestrove-ai/kvr-approval'
import * as attachments from '@kestrove-ai/kvr-attachments'
import * as credentials from '@kestrove-ai/kvr-credentials'
import * as jobs from '@kestrove-ai/kvr-jobs'
import * as llm from '@kestrove-ai/kvr-llm'
import * as sessions from '@kestrove-ai/kvr-session'
import * as persistence from '@kestrove-ai/kvr-session-persistence-jsonl'
import subprocess from '@kestrove-ai/kvr-subprocess-local'
import * as tools from '@kestrove-ai/kvr-tools'
import * as workspaces from '@kestrove-ai/kvr-workspace'
import type { Plugin } from '@kestrove-ai/ravlin'
import { Context } from '@kestrove-ai/ravlin'

/** For tests: everything that a conversation needs, also in a process of its own. Tools are allowed unless it `asks`. */
export async function loadHost(root = new Context(), { asks = false } = {}): Promise<Context> {
  root.provide('agentPresets', { mount: async () => undefined, resolve: () => undefined } as never)
  const plugins = [
    credentials,
    subprocess,
    llm,
    approval,
    tools,
    jobs,
    persistence,
    sessions,
    attachments,
    workspaces,
    agents,
  ]
  for (const plugin of plugins) await root.plugin(plugin as Plugin)
  if (!asks) root.on('approval/request', async () => 'allowed-once')
  return root
}
