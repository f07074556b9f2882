import type { PageContext, SlotProps, Slots } from '@kestrove-ai/kvr-client'
import { layoutPackage, withChanges } from '../../../client-packages/index.ts'
import type { DesktopClientEnvironment } from '../../common/environment-contract.ts'
import { DesktopFrame } from './desktop-frame.tsx'
import { installFrameStyles } from './frame-styles.ts'

const FALLBACK = 'desktop-reload-fallback'

/** Puts the page's frame into that of the desktop window. */
export function applyDesktopShell(ctx: PageContext, environment: DesktopClientEnvironment): void {
  keepFallback(ctx.root.slots)
  ctx.effect(() => {
    const { dataset } = document.body
    dataset.kvrDesktopMode = environment.mode
    dataset.kvrDesktopPlatform = environment.platform
    const removeStyles = installFrameStyles()
    return () => {
      removeStyles()
      delete dataset.kvrDesktopMode
      delete dataset.kvrDesktopPlatform
    }
  }, 'desktop: shell styles')
  layoutPackage.apply(ctx.extend({ slots: wrapFrame(ctx.slots, environment) }) as PageContext)
}

/** For windows without a frame of the system's. */
export function applyAdvancedShell(ctx: PageContext, environment: DesktopClientEnvironment): void {
  if (environment.mode !== 'advanced')
    throw new Error(`kvr-plugin-desktop: advanced shell received mode ${JSON.stringify(environment.mode)}`)
  applyDesktopShell(ctx, environment)
}

/** Shows while no frame is there. It outlives this bundle, as it is needed when the bundle is loaded anew. */
function keepFallback(slots: Slots): void {
  if (slots.entries('root').some(({ options }) => options.registrant === FALLBACK)) return
  slots.register({ name: 'root', registrant: FALLBACK, priority: 1000, locale: 'common' }, ({ t }: SlotProps) => (
    <div role="status" style={{ padding: 24 }}>
      {t('loading')}
    </div>
  ))
}

/** The page's slots, with the desktop's frame around the one that is registered through them. */
function wrapFrame(slots: Slots, environment: DesktopClientEnvironment): Slots {
  const register: Slots['register'] = (options, NativeFrame) =>
    slots.register(
      {
        ...options,
        name: 'root',
        children: { ...options.children, 'desktop.visual-editor': { kind: 'single', scope: 'root' } },
      },
      (props) => <DesktopFrame native={props} NativeFrame={NativeFrame} environment={environment} />,
    )
  return withChanges(slots, { register })
}
