/*
 * Turns two events of the running application into queue requests. On macOS `openFile` paths are
 * gathered until no more come; on Windows `secondInstance` is queued at once. Both listeners are
 * set on every platform and return early where they do not apply.
 */
import type { AppEvents, Emits } from 'desktop-webview'
import { isRecord } from '../common/records.ts'
import { folderLaunchPaths } from './folder-launch.ts'
import type { DesktopFolderOpenQueue } from './folder-open-queue.ts'

/** Files that are opened together arrive one by one. */
const BATCH_MS = 100

interface FolderOpenApplication extends Emits<Pick<AppEvents, 'openFile' | 'secondInstance'>> {
  /** The executable, then what followed it. */
  readonly arguments: readonly string[]
}

/** Queues the folders that the system hands over while the application runs. */
export function installNativeFolderOpen(
  application: FolderOpenApplication,
  queue: DesktopFolderOpenQueue,
  platform: string,
  defaultApp: boolean,
): () => void {
  let batch: string[] = []
  let timer: NodeJS.Timeout | undefined
  const flush = () => {
    const paths = batch
    batch = []
    queue.enqueue(paths)
  }
  const offOpenFile = application.on('openFile', (event) => {
    if (platform !== 'darwin') return
    event.cancel()
    batch.push(event.path)
    // Each file restarts the wait: files at 0, 50 and 100 ms become one request at 200 ms.
    clearTimeout(timer)
    timer = setTimeout(flush, BATCH_MS)
  })
  const offSecond = application.on('secondInstance', (second) => {
    if (platform !== 'win32') return
    // `data` has no known shape, so unless `folderPaths` is a list of texts, the second start's
    // command line is read instead.
    queue.enqueue(
      folderLaunchPaths({
        argv: second.arguments,
        cwd: second.workingDirectory,
        defaultApp,
        platform,
        declared: isRecord(second.data) ? second.data.folderPaths : undefined,
        entryPaths: application.arguments.slice(0, defaultApp ? 2 : 1),
      }),
    )
  })
  // Clearing the timer drops a batch that is still waiting, so nothing is queued after removal.
  return () => {
    clearTimeout(timer)
    offOpenFile()
    offSecond()
  }
}
