import { defineConfig, live } from '@kestrove-ai/ravlin'
import { z } from 'zod'

/** The settings namespace of the theme; without a `preference` the page follows the system. */
export const UI_THEME_SETTINGS_NAMESPACE = 'ui-theme'

export const name = UI_THEME_SETTINGS_NAMESPACE
export const Config = defineConfig({
  preference: live(z.enum(['light', 'dark']).nullish()),
  /** Size of the conversation's text in pixels. */
  textSize: live(z.number().int().min(12).max(24).nullish()),
})

/** The page does the work; the host only keeps the settings. */
export function apply(): void {}
