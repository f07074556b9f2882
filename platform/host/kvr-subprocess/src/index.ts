export { KVR_ENV_PREFIX, SENSITIVE_ENV_PATTERN, scrubbedParentEnv } from './environment.ts'
export type {
  CollectedOutput,
  OutputMode,
  SubprocessExit,
  SubprocessHandle,
  SubprocessService,
  SubprocessSpec,
} from './service.ts'
