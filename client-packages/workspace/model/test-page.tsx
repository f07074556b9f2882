import type { Translate } from '@kestrove-ai/kvr-client'
import { type ExternalStore, useStore } from '@kestrove-ai/kvr-client-store'
import type { ReactNode } from 'react'
import { flushSync } from 'react-dom'
import { createRoot } from 'react-dom/client'
import { onTestFinished } from 'vitest'
import { en } from '../texts/en.ts'

const texts: Readonly<Record<string, string>> = {
  close: 'Close',
  cancel: 'Cancel',
  'workspace.defaultName': 'Default workspace',
  ...en,
}

export const t: Translate = (key, values = {}) =>
  (texts[key] ?? key).replace(/\{(\w+)\}/g, (place, name) => String(values[name] ?? place))

/** Puts the element on the page until the test ends. Answers what puts another one in its place. */
export function draw(element: ReactNode): (next: ReactNode) => void {
  const place = document.body.appendChild(document.createElement('div'))
  const root = createRoot(place)
  onTestFinished(() => {
    flushSync(() => root.unmount())
    place.remove()
  })
  flushSync(() => root.render(element))
  return (next) => root.render(next)
}

/** A store as slot components get it. */
export const hook =
  <T,>(source: ExternalStore<T>) =>
  (select: (snapshot: T) => any = (snapshot) => snapshot) =>
    useStore(source, select)
