import type { FileDrag } from '../services.ts'

/** Marks a drag that began on the page, whose file only the page has. */
const DRAGGED_FILE = 'application/x-kvr-file'

/** Nobody drags two things at once. */
let dragged: { file?: File } | undefined

export const fileDrag: FileDrag = {
  actions: {
    start(data, { url, name }) {
      const drag: typeof dragged = {}
      dragged = drag
      data.effectAllowed = 'copy'
      data.setData(DRAGGED_FILE, name)
      // There by the time that it is dropped: the page shows it already.
      void fetchFile(url, name).then(
        (file) => {
          drag.file = file
        },
        () => undefined,
      )
    },
    end() {
      dragged = undefined
    },
  },
  read: (data) => (data.types.includes(DRAGGED_FILE) ? dragged?.file : undefined),
}

async function fetchFile(url: string, name: string): Promise<File> {
  const bytes = await (await fetch(url)).blob()
  return new File([bytes], name, { type: bytes.type })
}
