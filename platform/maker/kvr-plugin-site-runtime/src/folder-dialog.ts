import path from 'node:path'
import { allWindows, showOpenDialog } from 'desktop-webview'

/** What is used of the service `desktopRuntime`. */
interface FolderPicker {
  readonly locale: 'en' | 'zh'
  pickDirectory(): Promise<{ path: string; name: string } | null>
}

const TITLES = { en: 'Choose a folder', zh: '选择文件夹' }

/** The desktop knows only dialogs of the system. Until the answer is called, it uses the one that the web-view runtime draws. */
export function lendFolderDialog(runtime: FolderPicker): () => void {
  let asked: ReturnType<FolderPicker['pickDirectory']> | undefined
  // On the object itself, in front of what its class does.
  runtime.pickDirectory = () => {
    asked ??= pickFolder(TITLES[runtime.locale]).finally(() => {
      asked = undefined
    })
    return asked
  }
  return () => void Reflect.deleteProperty(runtime, 'pickDirectory')
}

async function pickFolder(title: string) {
  const { paths } = await showOpenDialog({ title, folders: true }, allWindows()[0])
  const [chosen] = paths
  return chosen === undefined ? null : { path: chosen, name: path.basename(chosen) || chosen }
}
