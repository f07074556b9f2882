export type { Tool, ToolCall, ToolExecution, Tools } from './tools.ts'
export { defineTool } from './tools.ts'
