// Packages of the host's page that the bundle brings in versions of its own. Their styles enter the page in this order.
export * as attachmentPackage from '../../client-packages/attachment/index.ts'
export * as layoutPackage from '../../client-packages/layout/index.ts'
export * as messageFeedbackPackage from '../../client-packages/message-feedback/index.ts'
export * as workspacePackage from '../../client-packages/workspace/index.ts'
