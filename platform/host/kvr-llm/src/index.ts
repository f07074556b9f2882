export type { AgentDefaultModel, Llm, LlmChunk, LlmMessage, LlmProvider, LlmRequest, LlmTool } from './llm.ts'
export { createUserMessage } from './user-message.ts'
