import type { PageContext, SlotProps } from '@kestrove-ai/kvr-client'
import type { Language } from '@kestrove-ai/kvr-client-locale'
import type { ComponentType } from 'react'
import type { CommonTexts } from './texts.ts'

/** One page of the main column, which the sidebar leads to. */
export interface Page {
  texts: Record<Language, { empty: string } & Record<string, string>>
  Panel: ComponentType<any>
  /** What the panel needs of the page's services. */
  inject?(ctx: PageContext): Record<string, unknown>
}

/** What every panel gets. Its `t` knows the page's own texts and those that all pages share. */
export type PanelProps<Texts = any> = SlotProps<Texts & CommonTexts & { title: string; empty: string }> & {
  close: () => void
}
