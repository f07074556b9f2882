import path from 'node:path'
import type { MessageBoxOptions, OpenDialogOptions } from 'desktop-webview'
import type { DesktopLocale } from '../common/native-texts.ts'
import type { WindowsVolumeQuery } from './windows-volume.ts'
import { evaluateWindowsWorkspaceVolume, formatWindowsVolumeConcern } from './windows-volume.ts'

export interface DesktopWorkspaceAdmissionOptions {
  platform: string
  canPickDirectory: boolean
  locale(): DesktopLocale
  showOpenDialog(options: OpenDialogOptions): Promise<{ cancelled: boolean; paths: string[] }>
  showMessageBox(options: MessageBoxOptions): Promise<{ response: number }>
  logError(text: string): void
  volumeQuery?: WindowsVolumeQuery
}

export interface PickedDirectory {
  path: string
  name: string
}

const PICKER_TITLE = { en: 'Select Workspace Directory', zh: '选择工作区目录' }

const BOXES = {
  en: {
    confirm: (folder: string): MessageBoxOptions => ({
      title: 'Removable Workspace',
      message: 'This workspace is on a removable NTFS/ReFS drive.',
      detail: `Disconnecting the drive while Velquarin is running can break commands or plugin operations. Keep it connected.\n\n${folder}`,
      buttons: ['Use This Folder', 'Choose Another Folder'],
    }),
    block: (folder: string, fileSystem = 'This filesystem'): MessageBoxOptions => ({
      title: 'Unsupported Workspace Storage',
      message: `${fileSystem} cannot safely host a Velquarin workspace.`,
      detail: `Choose a folder on a local NTFS or ReFS volume. exFAT, FAT32, network drives, and uninspectable volumes are not persisted as workspaces.\n\n${folder}`,
      buttons: ['Choose Another Folder'],
    }),
  },
  zh: {
    confirm: (folder: string): MessageBoxOptions => ({
      title: '外接工作区',
      message: '这个工作区位于可移除的 NTFS/ReFS 磁盘上。',
      detail: `使用过程中拔出磁盘会导致命令或插件操作失败。请保持磁盘连接。\n\n${folder}`,
      buttons: ['使用此文件夹', '选择其他文件夹'],
    }),
    block: (folder: string, fileSystem = '当前文件系统'): MessageBoxOptions => ({
      title: '不支持的工作区存储',
      message: `${fileSystem} 不能安全用作 Velquarin 工作区。`,
      detail: `请选择本地 NTFS 或 ReFS 磁盘上的文件夹。exFAT、FAT32、网络盘和无法检测的磁盘不会被保存为工作区。\n\n${folder}`,
      buttons: ['选择其他文件夹'],
    }),
  },
}

/** Decides which folders may become workspaces, and lets the user choose one. */
export class DesktopWorkspaceAdmission {
  readonly #options: DesktopWorkspaceAdmissionOptions
  #picking: Promise<PickedDirectory | null> | undefined

  constructor(options: DesktopWorkspaceAdmissionOptions) {
    this.#options = options
  }

  /** One dialog at a time: a caller who asks meanwhile gets its answer too. The choice is not validated. */
  async pickDirectory(): Promise<PickedDirectory | null> {
    const { canPickDirectory, platform } = this.#options
    if (!canPickDirectory) throw new Error(`kvr-plugin-desktop: native workspace picker is unavailable on ${platform}`)
    this.#picking ??= this.#pick().finally(() => {
      this.#picking = undefined
    })
    return await this.#picking
  }

  /** Whether the folder may be stored as a workspace. May ask the user, or tell them why not. */
  async validateDirectory(folder: string): Promise<boolean> {
    const { platform, locale, logError, showMessageBox, volumeQuery } = this.#options
    const decision = await evaluateWindowsWorkspaceVolume(platform, folder, volumeQuery)
    if (decision.action === 'allow') return true
    const { action, concern } = decision
    logError(`kvr-plugin-desktop: unsafe workspace volume: ${formatWindowsVolumeConcern(concern)}`)
    const tell = (outcome: string) =>
      logError(`kvr-plugin-desktop: workspace volume decision=${outcome} path=${folder}`)
    const texts = BOXES[locale()]
    if (action === 'block') {
      await showMessageBox({ type: 'error', ...texts.block(folder, concern.fileSystem), defaultId: 0, cancelId: 0 })
      tell('blocked')
      return false
    }
    const { response } = await showMessageBox({ type: 'warning', ...texts.confirm(folder), defaultId: 1, cancelId: 1 })
    const confirmed = response === 0
    tell(confirmed ? 'confirmed' : 'cancelled')
    return confirmed
  }

  async #pick(): Promise<PickedDirectory | null> {
    const { locale, platform, showOpenDialog } = this.#options
    const { cancelled, paths } = await showOpenDialog({ title: PICKER_TITLE[locale()], folders: true })
    const [chosen] = paths
    if (cancelled || chosen === undefined) return null
    return { path: chosen, name: directoryDisplayName(chosen, platform) }
  }
}

/** What people call a folder; a disk's root has its path for a name. */
export function directoryDisplayName(folder: string, platform: string): string {
  const paths = platform === 'win32' ? path.win32 : path.posix
  const normal = paths.normalize(folder)
  return paths.basename(normal) || paths.parse(normal).root || normal
}
