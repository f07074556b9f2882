import type { Context } from '@kestrove-ai/ravlin'
import { desktopTrayLabel } from '../common/native-texts.ts'
import type { DesktopRuntime } from '../window/desktop-runtime.ts'

/** What the command needs of the desktop's window runtime. */
export type DiagnosticsRuntime = Pick<DesktopRuntime, 'locale' | 'registerTrayItem' | 'exportDiagnostics'>

export const name = 'desktop-diagnostics'
export const inject = ['desktopRuntime']

/** The command of the tray's and the application's menu that packs diagnostics. */
export function apply(ctx: Context): void {
  const { desktopRuntime: runtime } = ctx
  ctx.effect(() => {
    const item = runtime.registerTrayItem({
      group: 'tools',
      showInTray: true,
      order: 20,
      label: () => desktopTrayLabel(runtime.locale, 'exportDiagnostics'),
      invoke: () => runtime.exportDiagnostics(),
    })
    return () => item.dispose()
  }, 'kvr-plugin-desktop: diagnostic export tray command')
}
