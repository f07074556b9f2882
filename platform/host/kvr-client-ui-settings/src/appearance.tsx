/*
 * Draws two sections of the settings, one for theme and text size and one for the language. Both
 * go through `useForm`, which reads the stored values and sends a choice back to the same form.
 * The controls show what the form holds, not what was last picked, and a choice that could not be
 * stored is explained below them.
 */
import type { ConfigForm } from '@kestrove-ai/kvr-api-remotes/client'
import type { SlotProps } from '@kestrove-ai/kvr-client'
import type { Language } from '@kestrove-ai/kvr-client-locale'
import { useStore } from '@kestrove-ai/kvr-client-store'
import { useState } from 'react'
import { Choices, Row } from './form-parts.tsx'
import type { Texts } from './texts/en.ts'

type Props = SlotProps<Texts> & { form: ConfigForm }

/**
 * Kept as strings to match the `Choices` values; a pick becomes a number again before it is
 * stored.
 */
const TEXT_SIZES = ['14', '15', '17', '19'] as const

/**
 * "System" stands for no preference: it shows when none is stored, and picking it writes
 * undefined. The sample letters are drawn two pixels smaller than their size, so 19 shows an A of
 * 17px.
 */
export function AppearanceSection({ t, form }: Props) {
  const { value, writable, set, failure } = useForm(form, t)
  return (
    <>
      <h2>{t('appearance')}</h2>
      <Row label={t('theme')}>
        <Choices
          label={t('theme')}
          value={typeof value?.preference === 'string' ? value.preference : 'system'}
          disabled={!writable}
          options={['system', 'light', 'dark'].map((name) => ({ value: name, label: t(`theme.${name}`) }))}
          onChange={(name) => set('preference', name === 'system' ? undefined : name)}
        />
      </Row>
      <Row label={t('textSize')} hint={t('textSize.hint')}>
        <Choices
          label={t('textSize')}
          value={String(value?.textSize ?? 15)}
          disabled={!writable}
          options={TEXT_SIZES.map((size) => ({
            value: size as string,
            name: t(`textSize.${size}`),
            label: <span style={{ fontSize: `${Number(size) - 2}px` }}>A</span>,
          }))}
          onChange={(size) => set('textSize', Number(size))}
        />
      </Row>
      {failure && <p role="alert">{failure}</p>}
    </>
  )
}

/** Each language by its own name. */
const LANGUAGES: Record<Language, string> = {
  zh: '中文',
  en: 'English',
  ja: '日本語',
  es: 'Español',
  fr: 'Français',
  de: 'Deutsch',
  ru: 'Русский',
  pt: 'Português',
}

/**
 * `LANGUAGES` is keyed by `Language`, so a language without a name there does not compile.
 */
export function LanguageSection({ t, form }: Props) {
  const { value, writable, set, failure } = useForm(form, t)
  return (
    <>
      <h2>{t('language')}</h2>
      <Row label={t('language.interface')}>
        <select
          aria-label={t('language.interface')}
          value={typeof value?.preference === 'string' ? value.preference : 'system'}
          disabled={!writable}
          onChange={({ target }) => set('preference', target.value === 'system' ? undefined : target.value)}
        >
          <option value="system">{t('language.system')}</option>
          {Object.entries(LANGUAGES).map(([tag, name]) => (
            <option key={tag} value={tag} lang={tag}>
              {name}
            </option>
          ))}
        </select>
      </Row>
      {failure && <p role="alert">{failure}</p>}
    </>
  )
}

/**
 * The failure is state of the section that calls this, so one section's refusal does not show in
 * the other.
 */
function useForm(form: ConfigForm, t: SlotProps<Texts>['t']) {
  const { value, writable } = useStore(form)
  const [failure, setFailure] = useState('')
  const set = (field: string, next: unknown) => {
    // Clears the last refusal before trying again, or it would still stand there after a success.
    setFailure('')
    // The error's message is itself looked up as a text before it goes into the sentence.
    form.set(field, next).catch((error: Error) => setFailure(t('notSaved', { reason: t(error.message) })))
  }
  return { value, writable, set, failure }
}
