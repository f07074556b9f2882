import type { PageContext } from '@kestrove-ai/kvr-client'
import { startRendererBootReporter } from './boot-health.ts'
import { parseDesktopClientEnvironment } from './environment-contract.ts'
import { applyPluginGraph } from './plugin-graph.ts'

export { RENDERER_BOOT_REPORT_PATH } from '../window/renderer-boot-contract.ts'
export { rendererBootReport, sendRendererBootReport, startRendererBootReporter } from './boot-health.ts'
export { parseDesktopClientEnvironment }

export const inject = [
  'slots',
  'locale',
  'shortcuts',
  'connection',
  'inputTriggers',
  'remote',
  'configForms',
  'sessions',
  'theme',
  'workspaces',
]

/** Installs the desktop's surfaces into the host's page, and nothing outside the desktop window. */
export function apply(ctx: PageContext): void {
  const environment = parseDesktopClientEnvironment(location.search)
  if (!environment) return
  applyPluginGraph(ctx)
  ctx.inject(['loader'], (scope) => {
    scope.effect(
      () =>
        startRendererBootReporter(scope.loader, undefined, () => scope.get('modules')?.entries.state().failures ?? []),
      'kvr-plugin-desktop: renderer boot health report',
    )
  })
}
