import type { RefObject } from 'react'
import { useEffect, useEffectEvent, useLayoutEffect, useRef } from 'react'
import { rememberFocus } from './remember-focus.ts'

/** Open layers, the last one on top. Everything beside the top one is inert, which also keeps Tab inside. */
const layers: HTMLElement[] = []
let silenced: Element[] = []

/** For an element directly below the body that takes the whole page over while it is there. */
export function useModalLayer(onClose: () => void): RefObject<HTMLDivElement | null> {
  const layer = useRef<HTMLDivElement>(null)
  useLayoutEffect(() => takeOver(layer.current!), [])
  const onKey = useEffectEvent((event: KeyboardEvent) => {
    if (event.key !== 'Escape' || event.defaultPrevented || event.isComposing || layers.at(-1) !== layer.current) return
    event.preventDefault()
    onClose()
  })
  useEffect(() => {
    document.addEventListener('keydown', onKey)
    return () => document.removeEventListener('keydown', onKey)
  }, [])
  return layer
}

function takeOver(layer: HTMLElement): () => void {
  const returnFocus = rememberFocus()
  layers.push(layer)
  silence()
  const first =
    layer.querySelector<HTMLElement>('[data-modal-autofocus]') ??
    layer.querySelector<HTMLElement>('input, textarea, select') ??
    layer.querySelector<HTMLElement>('[role=dialog]')
  first?.focus()
  const stopFollowing = followSteps(layer)
  return () => {
    stopFollowing()
    layers.splice(layers.indexOf(layer), 1)
    silence()
    returnFocus()
  }
}

/** A later step of a dialog brings its own marked element. It gets the focus that went with the step before. */
function followSteps(layer: HTMLElement): () => void {
  const marked = () => layer.querySelector<HTMLElement>('[data-modal-autofocus]')
  let last = marked()
  const observer = new MutationObserver(() => {
    if (last === marked()) return
    last = marked()
    const { activeElement } = document
    if (activeElement === document.body || activeElement?.matches('[role=dialog]')) last?.focus()
  })
  observer.observe(layer, { childList: true, subtree: true })
  return () => observer.disconnect()
}

function silence(): void {
  for (const element of silenced) element.removeAttribute('inert')
  const top = layers.at(-1)
  silenced = top ? [...document.body.children].filter((element) => element !== top && !element.matches('[inert]')) : []
  for (const element of silenced) element.setAttribute('inert', '')
}
