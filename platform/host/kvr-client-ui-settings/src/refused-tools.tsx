import type { PageContext, SlotProps } from '@kestrove-ai/kvr-client'
import type {} from '@kestrove-ai/kvr-client-connection/client'
import type {} from '@kestrove-ai/kvr-client-locale/client'
import type { Texts } from './texts/en.ts'

/** A section for tools that plugins offer in vain. It is there only while there are some. */
export function showRefusedTools(ctx: PageContext): void {
  const { slots } = ctx
  const t = ctx.locale.bind<Texts>('settings')
  let hide: (() => void) | undefined
  const show = (names: readonly string[]) => {
    hide?.()
    const section = () => <RefusedTools t={t} names={names} />
    const options = { name: 'settings.section', id: 'tools', order: 30, label: () => t('tools'), locale: 'settings' }
    hide = names.length ? slots.inject('settings.section', () => slots.register(options, section)) : undefined
  }
  ctx.inject(['remote.tools'], (scope) => {
    scope.effect(() => scope.remote.$watch('tools', 'refused', [], show), 'ui-settings: refused tools')
    scope.effect(() => () => show([]), 'ui-settings: section for refused tools')
  })
}

function RefusedTools({ t, names }: Pick<SlotProps<Texts>, 't'> & { names: readonly string[] }) {
  return (
    <section>
      <h2>{t('tools')}</h2>
      <p>{t('tools.refused', { names: names.join(', ') })}</p>
    </section>
  )
}
