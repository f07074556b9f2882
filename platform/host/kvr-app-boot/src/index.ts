export type { JsExpr, LoaderPatch, LoaderRow } from '@kestrove-ai/ravlin-plugin-loader'
export { boot } from './boot.ts'
export { composeEntries } from './compose.ts'
export type { LayeredEnvironment } from './environment.ts'
export { loadLayeredEnv } from './environment.ts'
export { installFailLoud } from './fail-loud.ts'
export type { RuntimePackage, RuntimePackageResolution } from './packages.ts'
export { PluginPackages, resolveRuntimePackages } from './packages.ts'
export { bundlePatchPaths, loadOverlayPatches, saveOverride } from './patches.ts'
export type { ProfileContext, ProfileManifest } from './profile.ts'
export {
  initProfile,
  PROFILE_PATCH_FILENAME,
  readProfileManifest,
  resolveProfileDir,
  writeProfileManifest,
} from './profile.ts'
