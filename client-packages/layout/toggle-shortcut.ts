/*
 * Describes the keyboard command that toggles the left sidebar: its labels in each language, its
 * default keys by platform and the rule for when it acts. The command holds no state and passes
 * the work to `layout.toggleSidebar`.
 */
import type { Shortcut, Translate } from '@kestrove-ai/kvr-client'
import type { Language } from '@kestrove-ai/kvr-client-locale'
import type { Layout } from '@kestrove-ai/kvr-client-ui-layout/client'

/** The name of the open drawer among the modals of the page. */
export const SIDEBAR_MODAL = 'sidebar'

/**
 * Typed by `Language`, so a language added there without a label here fails to compile.
 */
export const commandLabels: Record<Language, { toggle: string }> = {
  zh: { toggle: '展开／收起左侧栏' },
  en: { toggle: 'Toggle left sidebar' },
  ja: { toggle: '左サイドバーを切り替え' },
  es: { toggle: 'Alternar barra lateral izquierda' },
  fr: { toggle: 'Basculer la barre latérale gauche' },
  de: { toggle: 'Linke Seitenleiste umschalten' },
  ru: { toggle: 'Переключить левую боковую панель' },
  pt: { toggle: 'Alternar barra lateral esquerda' },
}

const DESKTOP = { code: 'KeyB', modifiers: ['primary'] } as const
const WEB = { code: 'KeyB', modifiers: ['primary', 'alt'] } as const

export function toggleShortcut(t: Translate<{ toggle: string }>, layout: Pick<Layout, 'toggleSidebar'>): Shortcut {
  return {
    id: 'sidebar.left.toggle',
    // A function, so the text is looked up when it is asked for rather than fixed at registration.
    label: () => t('toggle'),
    aliases: ['sidebar', 'toggle left sidebar'],
    defaults: {
      'desktop:macos': DESKTOP,
      'desktop:windows': DESKTOP,
      'desktop:linux': DESKTOP,
      'web:macos': WEB,
      'web:windows': WEB,
    },
    regions: ['page', 'editable'],
    modals: [SIDEBAR_MODAL],
    // With no modal, or with the sidebar's own drawer open, the key toggles, so it can also close
    // that drawer. Under another modal it passes.
    resolve: ({ modal }) =>
      modal !== undefined && modal !== SIDEBAR_MODAL
        ? { status: 'pass' }
        : { status: 'handled', run: () => layout.toggleSidebar() },
  }
}
