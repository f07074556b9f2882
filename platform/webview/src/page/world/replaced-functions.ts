/**
 * What takes the place of the browser's functions in a page's own world. All of this is sent there as text: it may use
 * nothing but its arguments and what a page offers.
 */

/** Tells that a window is wanted: the browser's own would exist for a moment before it could be closed. */
export function refuseWindows(announcement: string) {
  window.open = (address = 'about:blank') => {
    const detail = URL.parse(String(address), document.baseURI)?.href
    if (detail) dispatchEvent(new CustomEvent(announcement, { detail }))
    return null
  }
}

/** The dialog for printing takes the whole window. A site inside it has it opened by its user, never by itself. */
export function printWhenTouched() {
  const { print } = window
  // Pages put what they print into a new frame, which nobody has touched, and may have to fetch it first.
  const isWanted = (frame: Window): boolean => {
    try {
      return frame.navigator.userActivation.hasBeenActive || frame === top || isWanted(frame.parent)
    } catch {
      // The page around the site.
      return false
    }
  }
  window.print = () => {
    if (isWanted(window)) print.call(window)
  }
}

/** Asks before the page records sound or pictures. Whoever gets around this finds what the browser was last told to allow. */
export function askBeforeRecording(recordingWanted: string) {
  const devices = globalThis.MediaDevices?.prototype
  if (!devices) return
  const { getUserMedia } = devices
  let last = 0
  devices.getUserMedia = async function (constraints) {
    last += 1
    const id = last
    const mediaTypes = (['audio', 'video'] as const).filter((type) => constraints?.[type])
    const allowed = await new Promise((resolve) => {
      // No frame inside the page may record.
      if (window !== top) return resolve(false)
      addEventListener(`${recordingWanted}-${id}`, (event) => resolve((event as CustomEvent).detail), { once: true })
      dispatchEvent(new CustomEvent(recordingWanted, { detail: { id, mediaTypes } }))
    })
    if (!allowed) throw new DOMException('Permission denied', 'NotAllowedError')
    return await getUserMedia.call(this, constraints)
  }
}
