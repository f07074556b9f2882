import type { ExternalStore } from '@kestrove-ai/kvr-client-store'

export interface ConfigFormState {
  status: 'loading' | 'ready' | 'unavailable'
  writable: boolean
  value?: Readonly<Record<string, unknown>>
}

/** One settings namespace as the page reads and changes it. */
export interface ConfigForm extends ExternalStore<ConfigFormState> {
  set(field: string, value: unknown): Promise<void>
}

export interface ConfigForms {
  get(ns: string): ConfigForm
}
