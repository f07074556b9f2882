export interface FilePicker {
  /** Nothing when the user thinks better of it. While the chooser is open, everybody gets the same answer. */
  pickOne(): Promise<File | null>
}

/** The page's own chooser: it tells the bytes of a file, and not where the file lies. */
export function createBrowserFilePicker(page: Document = document): FilePicker {
  let open: Promise<File | null> | undefined
  return {
    pickOne() {
      open ??= pick(page).finally(() => {
        open = undefined
      })
      return open
    },
  }
}

async function pick(page: Document): Promise<File | null> {
  const focused = page.activeElement
  const input = page.createElement('input')
  input.type = 'file'
  input.hidden = true
  page.body.append(input)
  try {
    return await new Promise<File | null>((resolve) => {
      input.addEventListener('change', () => resolve(input.files?.[0] ?? null))
      input.addEventListener('cancel', () => resolve(null))
      input.click()
    })
  } finally {
    input.remove()
    if (focused instanceof HTMLElement) focused.focus({ preventScroll: true })
  }
}
