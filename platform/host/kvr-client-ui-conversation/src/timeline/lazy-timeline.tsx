import { installStyles } from '@kestrove-ai/kvr-client-ui-primitives'
import { useEffect, useState } from 'react'
import type { TimelineProps } from './timeline.tsx'

type View = typeof import('./timeline.tsx')

const RETRY_MS = 1000

let loading: Promise<void> | undefined
let loaded: View | undefined
let isRunning = false
let styles: (() => void)[] = []

/** The messages of a conversation. What draws them comes with the first ones: a new conversation starts without it. */
export function Timeline(props: TimelineProps) {
  const [View, setView] = useState(() => loaded?.TimelineView)
  useEffect(() => {
    if (!View) void load().then(() => setView(() => loaded?.TimelineView))
  }, [View])
  return View && <View {...props} />
}

/** Loads it when the page has started and nothing else is to be done. */
export function prepareTimeline(started: Promise<unknown> | undefined): () => void {
  let idle = 0
  const prepare = () => {
    if (isRunning) idle = requestIdleCallback(() => void load())
  }
  isRunning = true
  // The plugin may have run before, and have stopped for one that it needs.
  wearStyles()
  Promise.resolve(started).then(prepare, prepare)
  return () => {
    isRunning = false
    cancelIdleCallback(idle)
    for (const remove of styles) remove()
    styles = []
  }
}

function load(): Promise<void> {
  loading ??= fetchView()
  return loading
}

async function fetchView(): Promise<void> {
  try {
    loaded = await import('./timeline.tsx')
    wearStyles()
  } catch {
    // The host is away.
    await new Promise((resolve) => setTimeout(resolve, RETRY_MS))
    loading = undefined
    if (isRunning) await load()
  }
}

function wearStyles(): void {
  if (!loaded || !isRunning) return
  styles = Object.entries(loaded.styles).map(([name, css]) =>
    installStyles('@kestrove-ai/kvr-client-ui-conversation', name, css),
  )
}
