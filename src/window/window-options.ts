import type { Image, WindowOptions } from 'desktop-webview'
import type { DesktopPlatform } from './platform-strategy.ts'
import type { DesktopShellSpec } from './shell-spec.ts'

/** The main window as it is created: its page is sandboxed, and only the bridge script stands between it and this process. */
export function desktopWindowOptions(
  spec: DesktopShellSpec,
  icon: Image,
  platform: DesktopPlatform,
  bridgeScriptPath: string,
): WindowOptions {
  if (spec.mode !== 'compatibility')
    throw new Error(`kvr-plugin-desktop: unsupported compatibility window mode ${spec.mode}`)
  const { width, height, minWidth, minHeight } = spec
  return {
    title: platform === 'win32' ? spec.windowTitle : '',
    width,
    height,
    minWidth,
    minHeight,
    icon,
    page: { bridge: { script: bridgeScriptPath, origin: new URL(spec.url).origin } },
  }
}
