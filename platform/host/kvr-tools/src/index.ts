import type {} from '@kestrove-ai/kvr-subprocess'
import type {} from '@kestrove-ai/kvr-workspace'
import type { Context } from '@kestrove-ai/ravlin'
import { fileTools } from './file-tools.ts'
import { offerFiles } from './named-files.ts'
import { offerOutputs } from './outputs.ts'
import { searchTools } from './search-tools.ts'
import { shellTool } from './shell-tool.ts'
import { ToolRegistry } from './tool-registry.ts'

export type { ShellOutcome } from './shell-tool.ts'
export { decodeUndeclared } from './text-encoding.ts'
export type { CallToken, Permission, Tool, ToolCall, ToolPart } from './tool.ts'
export { defineTool, textOutput, Unanswered } from './tool.ts'
export type {
  CompletedCall,
  PreparedCall,
  ToolDispatch,
  ToolGuard,
  ToolOutcome,
  ToolRequest,
  Tools,
} from './tools-service.ts'

export { runWorker } from './worker.ts'

export const name = 'tools'

export function apply(ctx: Context): void {
  const tools = new ToolRegistry(ctx)
  // Before anybody can ask for the service: no plugin takes their names away.
  for (const tool of [...fileTools(ctx), ...searchTools(ctx), shellTool(ctx)]) tools.register(tool, { first: true })
  ctx.provide('tools', tools)
  ctx.inject(['remotes'], (scope) => {
    const refused = (send: (names: unknown) => void) => {
      const tell = () => send([...new Set(tools.refused)])
      tell()
      return scope.on('tools/refused', tell)
    }
    scope.effect(() => scope.remotes.register('tools', {}, { refused }), 'remote tools')
  })
  ctx.inject(['remotes', 'sessions', 'fs'], (scope) => offerOutputs(scope))
  ctx.inject(['remotes', 'sessions', 'workingDirectory'], (scope) => offerFiles(scope))
}
