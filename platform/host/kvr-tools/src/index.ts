import type {} from '@kestrove-ai/kvr-subprocess'
import type {} from '@kestrove-ai/kvr-workspace'
import type { Context } from '@kestrove-ai/ravlin'
import { fileTools } from './file-tools.ts'
import { offerOutputs } from './outputs.ts'
import { searchTools } from './search-tools.ts'
import { shellTool } from './shell-tool.ts'
import { ToolRegistry } from './tool-registry.ts'

export type { ShellOutcome } from './shell-tool.ts'
export type { CallToken, Permission, Tool, ToolCall, ToolPart } from './tool.ts'
export { defineTool, textOutput } from './tool.ts'
export type {
  CompletedCall,
  PreparedCall,
  ToolDispatch,
  ToolGuard,
  ToolOutcome,
  ToolRequest,
  Tools,
} from './tools-service.ts'

export const name = 'tools'

export function apply(ctx: Context): void {
  const tools = new ToolRegistry(ctx)
  ctx.provide('tools', tools)
  ctx.inject(['subprocess', 'workingDirectory'], (scope) => {
    for (const tool of [...fileTools(scope), ...searchTools(scope), shellTool(scope)]) {
      scope.effect(() => tools.register(tool), `tool ${tool.name}`)
    }
  })
  ctx.inject(['remotes', 'sessions', 'fs'], (scope) => offerOutputs(scope))
}
