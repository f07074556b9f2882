/** A control of a view's page that wants to be chosen from, and where it lies. */
export interface ControlChoice {
  /** A frame doesn't know where it lies in the view: there, places count from where it was last pressed. */
  inFrame: boolean
  x: number
  y: number
  width: number
  height: number
  fontSize: number
  /** Of a list; the answer is the index of one. */
  options?: { label: string; disabled: boolean; selected: boolean; index: number; inGroup?: string }[]
  /** Of any other control: what makes one like it. The answer is its value. */
  input?: { type: string; value: string; min: string; max: string; step: string }
}

/**
 * Tells what a browser shows outside of the page, which no picture of the page holds: the shape of the pointer,
 * lists and calendars. Runs inside every frame of a view: it may use nothing but its argument and what a page offers.
 */
export function viewHints(binding: string) {
  const world = globalThis as any
  const tell = (...message: unknown[]) => send(JSON.stringify(message))
  const send = world[binding] as (text: string) => void
  delete world[binding]
  if (!send) return

  let shape = ''
  const shapeAt = ({ clientX, clientY }: MouseEvent, target: Element): string => {
    const { cursor, userSelect } = getComputedStyle(target)
    // A picture in its place would have to be loaded by the application's own page.
    const named = cursor.split(',').at(-1)!.trim()
    if (named !== 'auto') return named
    if ((target as HTMLElement).isContentEditable) return 'text'
    const place = userSelect === 'none' ? null : (document as any).caretPositionFromPoint?.(clientX, clientY)
    if (!(place?.offsetNode instanceof Text)) return 'default'
    const range = document.createRange()
    range.selectNodeContents(place.offsetNode)
    const over = ({ left, right, top, bottom }: DOMRect) =>
      clientX >= left && clientX <= right && clientY >= top && clientY <= bottom
    return [...range.getClientRects()].some(over) ? 'text' : 'default'
  }
  addEventListener(
    'mousemove',
    (event) => {
      const target = event.composedPath()[0]
      const found = event.buttons || !(target instanceof Element) ? shape : shapeAt(event, target)
      if (found !== shape) tell('pointer', found)
      shape = found
    },
    { capture: true, passive: true },
  )

  // The browser zooms by the wheel what its page leaves to it. Two fingers on a touchpad turn it in small steps.
  let turned = 0
  addEventListener(
    'wheel',
    ({ ctrlKey, deltaY, defaultPrevented }) => {
      turned = ctrlKey && !defaultPrevented ? turned + deltaY : 0
      if (Math.abs(turned) < 100) return
      tell('zoom', turned < 0 ? 1 : -1)
      turned = 0
    },
    { passive: true },
  )

  const DATES = ['date', 'datetime-local', 'month', 'time', 'week']
  let asking: HTMLSelectElement | HTMLInputElement | undefined
  let pressed = { x: 0, y: 0 }
  const ask = (event: Event, control: HTMLSelectElement | HTMLInputElement) => {
    event.preventDefault()
    control.focus()
    asking = control
    const { x, y, width, height } = control.getBoundingClientRect()
    const fontSize = Number.parseFloat(getComputedStyle(control).fontSize)
    const inFrame = window !== top
    const start = inFrame ? pressed : { x: 0, y: 0 }
    const choice: ControlChoice = { inFrame, x: x - start.x, y: y - start.y, width, height, fontSize }
    if (control instanceof HTMLSelectElement)
      choice.options = [...control.options]
        .map((option) => {
          const group = option.closest('optgroup')
          const { label, selected, index } = option
          const disabled = option.disabled || !!group?.disabled
          return { label, disabled, selected, index, inGroup: group?.label }
        })
        .filter(({ index }) => !control.options[index]!.hidden)
    else {
      const { type, value, min, max, step } = control
      choice.input = { type, value, min, max, step }
    }
    tell('choice', choice)
  }
  const controlOf = (event: Event) => {
    const target = event.composedPath()[0]
    const control = target instanceof Element ? target.closest('select, input') : null
    if (!event.isTrusted || !control || control.matches(':disabled, [readonly]')) return undefined
    if (control instanceof HTMLSelectElement) {
      const inPage = control.multiple || control.size > 1 || getComputedStyle(control).appearance === 'base-select'
      return inPage ? undefined : control
    }
    const input = control as HTMLInputElement
    return input.type === 'color' || DATES.includes(input.type) ? input : undefined
  }
  addEventListener(
    'mousedown',
    (event) => {
      pressed = { x: event.clientX, y: event.clientY }
      const control = controlOf(event)
      if (control instanceof HTMLSelectElement && event.button === 0) ask(event, control)
    },
    true,
  )
  addEventListener(
    'click',
    (event) => {
      const control = controlOf(event)
      if (!(control instanceof HTMLInputElement)) return
      // The rest of a date is for typing.
      const { right, height } = control.getBoundingClientRect()
      if (control.type === 'color' || event.clientX > right - 1.5 * height) ask(event, control)
    },
    true,
  )
  addEventListener(
    'keydown',
    (event) => {
      const control = controlOf(event)
      const opens = event.key === 'F4' || (event.altKey && ['ArrowDown', 'ArrowUp'].includes(event.key))
      if (control && (opens || (event.key === ' ' && control instanceof HTMLSelectElement))) ask(event, control)
    },
    true,
  )

  world.chosen = (value: string) => {
    if (asking instanceof HTMLSelectElement) asking.selectedIndex = Number(value)
    else if (asking) asking.value = value
    for (const name of ['input', 'change']) asking?.dispatchEvent(new Event(name, { bubbles: true, composed: true }))
  }
}
