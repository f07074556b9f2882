// Packages of the host's page that the bundle brings in versions of its own. Their styles enter the page in this order.
export * as attachmentPackage from './attachment/index.ts'
export * as layoutPackage from './layout/index.ts'
export * as messageFeedbackPackage from './message-feedback/index.ts'
export { withChanges } from './with-changes.ts'
export * as workspacePackage from './workspace/index.ts'
