export type { ScheduleAdmission, ScheduleExecutionGate } from './execution-gate.ts'
export {
  captureScheduleExecution,
  registerScheduleExecutionGate,
  scheduleExecutionAllowed,
  watchScheduleExecution,
} from './execution-gate.ts'
export type { RegisteredScheduleSource, ScheduleSource } from './schedule-source.ts'
export { registerScheduleSource } from './schedule-source.ts'
