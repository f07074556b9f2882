export { PluginManager, PluginManager as default } from './plugin-manager.ts'
export { changePackages } from './profile-packages.ts'
export type { BundleDetail, BundleEntry, PluginChange, PluginRow } from './records.ts'
