import type { Context } from '@kestrove-ai/ravlin'
import { desktopTrayLabel } from '../common/native-texts.ts'
import type { DesktopRuntime } from '../window/desktop-runtime.ts'

/** What the command needs of the desktop's window runtime. */
export type TerminalRuntime = Pick<DesktopRuntime, 'platform' | 'locale' | 'registerTrayItem' | 'openTerminal'>

export const name = 'desktop-terminal'
export const inject = ['desktopRuntime']

/** The native menu's command that opens the terminal of the running profile. */
export function apply(ctx: Context): void {
  const { desktopRuntime: runtime } = ctx
  if (runtime.platform !== 'darwin' && runtime.platform !== 'win32') {
    throw new Error('kvr-plugin-desktop: the packaged terminal is supported on macOS and Windows')
  }
  ctx.effect(() => {
    const item = runtime.registerTrayItem({
      group: 'tools',
      order: 10,
      label: () => desktopTrayLabel(runtime.locale, 'openTerminal'),
      invoke: () => runtime.openTerminal(),
    })
    return () => item.dispose()
  }, 'kvr-plugin-desktop: native terminal command')
}
