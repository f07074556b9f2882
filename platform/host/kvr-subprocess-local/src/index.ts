export { LocalSubprocessRuntime as default, LocalSubprocessRuntime } from './runtime.ts'
