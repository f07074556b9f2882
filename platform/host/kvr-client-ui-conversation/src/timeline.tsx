import { installStyles } from '@kestrove-ai/kvr-client-ui-primitives'
import { useEffect, useState } from 'react'
import type { TimelineProps } from './timeline-view.tsx'

type View = typeof import('./timeline-view.tsx')

const RETRY_MS = 1000

let loading: Promise<void> | undefined
let loaded: View['TimelineView'] | undefined
let styles: (() => void)[] = []

/** The messages of a conversation. What draws them comes with the first ones: a new conversation starts without it. */
export function Timeline(props: TimelineProps) {
  const [View, setView] = useState(() => loaded)
  useEffect(() => {
    if (!View) void load().then(() => setView(() => loaded))
  }, [View])
  return View && <View {...props} />
}

/** Loads it when the page has started and nothing else is to be done. */
export function prepareTimeline(started: Promise<unknown> | undefined): () => void {
  let idle = 0
  let isNeeded = true
  const prepare = () => {
    if (isNeeded) idle = requestIdleCallback(() => void load())
  }
  Promise.resolve(started).then(prepare, prepare)
  return () => {
    isNeeded = false
    cancelIdleCallback(idle)
    for (const remove of styles) remove()
    styles = []
  }
}

function load(): Promise<void> {
  loading ??= import('./timeline-view.tsx').then(
    (view) => {
      styles = Object.entries(view.styles).map(([name, css]) =>
        installStyles('@kestrove-ai/kvr-client-ui-conversation', name, css),
      )
      loaded = view.TimelineView
    },
    async () => {
      // The host is away.
      await new Promise((resolve) => setTimeout(resolve, RETRY_MS))
      loading = undefined
      await load()
    },
  )
  return loading
}
