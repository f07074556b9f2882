import * as agents from '@kestrove-ai/kvr-agent'
import * as attachments from '@kestrove-ai/kvr-attachments'
import * as credentials from '@kestrove-ai/kvr-credentials'
import * as llm from '@kestrove-ai/kvr-llm'
import * as sessions from '@kestrove-ai/kvr-session'
import * as persistence from '@kestrove-ai/kvr-session-persistence-jsonl'
import subprocess from '@kestrove-ai/kvr-subprocess-local'
import * as tools from '@kestrove-ai/kvr-tools'
import * as workspaces from '@kestrove-ai/kvr-workspace'
import type { Plugin } from '@kestrove-ai/ravlin'
import { Context } from '@kestrove-ai/ravlin'

/** For tests: everything that a conversation needs, also in a process of its own. */
export async function loadHost(root = new Context()): Promise<Context> {
  root.provide('agentPresets', { mount: async () => undefined } as never)
  const plugins = [credentials, subprocess, llm, tools, persistence, sessions, attachments, workspaces, agents]
  for (const plugin of plugins) await root.plugin(plugin as Plugin)
  return root
}
