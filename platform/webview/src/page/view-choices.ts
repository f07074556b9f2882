import type { ProtocolSession } from '../browser/protocol.ts'
import type { ControlChoice } from './view-hints.ts'
import { viewHints } from './view-hints.ts'

const WORLD = 'desktop-view'
const BINDING = '__desktopViewTell'

/** Whoever shows a view does for its page what a browser does outside of pages. */
export interface ViewHost {
  pointer(shape: string): void
  zoom(steps: number): void
  /** Offers what a control may be set to. `answer` may be called more than once. */
  choose(choice: ControlChoice, answer: (value: string) => void): void
  /** Answers the paths of the files that the page gets. */
  chooseFiles(multiple: boolean): Promise<string[]>
}

/** Listens to the frames of a view that one process draws. Must be called before their documents load. */
export function watchChoices(session: ProtocolSession, host: ViewHost) {
  session.on('Runtime.bindingCalled', ({ name, payload, executionContextId }) => {
    if (name !== BINDING) return
    const [kind, value] = JSON.parse(payload)
    if (kind === 'pointer') host.pointer(value)
    else if (kind === 'zoom') host.zoom(value)
    else
      host.choose(value, (chosen) =>
        session.tell('Runtime.evaluate', {
          expression: `chosen(${JSON.stringify(chosen)})`,
          contextId: executionContextId,
        }),
      )
  })
  session.on('Page.fileChooserOpened', async ({ mode, backendNodeId }) => {
    const files = await host.chooseFiles(mode === 'selectMultiple')
    if (files.length) session.tell('DOM.setFileInputFiles', { files, backendNodeId })
  })
  session.tell('Runtime.addBinding', { name: BINDING, executionContextName: WORLD })
  const source = `(${viewHints})('${BINDING}')`
  session.tell('Page.addScriptToEvaluateOnNewDocument', { source, worldName: WORLD })
  session.tell('Page.setInterceptFileChooserDialog', { enabled: true })
  // The page would stand still until somebody has answered a dialog that lies out of sight.
  session.tell('Page.addScriptToEvaluateOnNewDocument', { source: 'window.print = () => undefined' })
}
