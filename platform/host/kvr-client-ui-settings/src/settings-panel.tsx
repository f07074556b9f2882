import type { HooksOf, SlotEntry, SlotProps } from '@kestrove-ai/kvr-client'
import type { ExternalStore } from '@kestrove-ai/kvr-client-store'
import { IconButton } from '@kestrove-ai/kvr-client-ui-primitives'
import X from 'lucide-react/icons/x'
import { useEffect, useRef } from 'react'
import type { Texts } from './texts/en.ts'

type Props = SlotProps<Texts> &
  HooksOf<{ section: ExternalStore<string | null>; sections: ExternalStore<readonly SlotEntry[]> }> & {
    choose: (section: string) => void
    close: () => void
  }

/** Everything that can be set, one section at a time. */
export function SettingsPanel({ t, renderSlot, useSection, useSections, choose, close }: Props) {
  const entries = useSections().map(({ options }) => ({
    id: options.id!,
    label: typeof options.label === 'function' ? options.label() : options.label,
  }))
  const wanted = useSection()
  const current = entries.find(({ id }) => id === wanted) ?? entries[0]
  const panel = useRef<HTMLDivElement>(null)
  useEffect(() => panel.current?.focus({ preventScroll: true }), [])

  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: Escape is a second way to close it.
    <div
      ref={panel}
      className="kvr-settings"
      tabIndex={-1}
      onKeyDown={(event) => {
        if (event.key !== 'Escape' || event.defaultPrevented || event.nativeEvent.isComposing) return
        event.preventDefault()
        close()
      }}
    >
      <header>
        <h1>{t('settings')}</h1>
        {renderSlot('settings.action')}
        <IconButton label={t('close')} keys="Esc" onClick={close}>
          <X size={17} aria-hidden />
        </IconButton>
      </header>
      <div className="kvr-settings-body">
        <nav aria-label={t('settings')}>
          {entries.map(({ id, label }) => (
            <button
              key={id}
              type="button"
              aria-current={id === current?.id ? 'page' : undefined}
              lang={foreignLanguageOf(label)}
              onClick={() => choose(id)}
            >
              {label}
            </button>
          ))}
        </nav>
        <div className="kvr-settings-section" key={current?.id}>
          {current && renderSlot('settings.section', {}, { entryKey: current.id })}
        </div>
      </div>
    </div>
  )
}

/** Some plugins name their section in Chinese only, which the page's own voice can't read. */
function foreignLanguageOf(label: string | undefined): string | undefined {
  const isChinese = /\p{Script=Han}/u.test(label ?? '') && !/^(zh|ja)/.test(document.documentElement.lang)
  return isChinese ? 'zh-CN' : undefined
}
