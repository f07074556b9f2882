/** Built files of the product that are started or looked up by path instead of imported by name. */
export const programs = {
  main: './src/launch/main.ts',
  bin: './src/launch/bin.ts',
  'desktop-cli': './src/runtimes/desktop-cli.program.ts',
  'diagnostic-export-worker': './src/diagnostics/diagnostic-export.program.ts',
  'document-extraction-worker': './src/documents/document-extraction.program.ts',
  'packaged-runtime-smoke': './src/launch/self-checks/packaged-runtime-smoke.program.ts',
  'profile-pnpm-preload': './src/profiles/packages/profile-pnpm-preload.program.ts',
  'site-node-preload': './src/sites/runtime/node-preload.program.ts',
  'subprocess-runner': './src/system/subprocess.program.ts',
  'system-proxy-smoke': './src/launch/self-checks/system-proxy-smoke.program.ts',
  'windows-acl-runner': './src/system/windows-acl.program.ts',
}

/** Scripts that run inside a page, beside its own. */
export const pageScripts = {
  'window-bridge': './src/client/window-bridge.ts',
  'boot-recovery-panel': './src/client/boot-recovery-panel.ts',
}
