export type { CommandSandbox, PwshConfig, PwshSpec } from './pwsh-executor.ts'
export { SandboxPwshExecutor, SandboxPwshExecutor as default } from './pwsh-executor.ts'
