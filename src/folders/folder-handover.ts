/*
 * Carries folder requests from the queue to the page and the outcome back. `next` takes a request
 * and answers with a path or an error text under its id; `complete` with that id frees the queue,
 * and `interrupt` frees it when the page goes first. The state lies in the queue, while the
 * checks, texts and message boxes are here.
 */
import { messageOf } from '../common/message-of.ts'
import { existingDirectoryPaths } from './existing-directories.ts'
import type { DesktopFolderLaunch } from './folder-open-contract.ts'
import type { DesktopFolderOpenQueue } from './folder-open-queue.ts'

const MAX_ERROR_LENGTH = 16_384

const TEXTS = {
  en: {
    several: 'Please drop exactly one folder.',
    missing: 'Drop an existing, accessible folder, not a file.',
    refused: 'This folder was not approved for workspace storage.',
    failed: 'Could not open folder',
    interrupted: 'Workspace opening was interrupted. Check the sidebar before dropping the folder again.',
  },
  zh: {
    several: '请一次只拖入一个文件夹。',
    missing: '文件夹不存在或无法访问，请拖入有效文件夹。',
    refused: '此文件夹未通过工作区存储检查。',
    failed: '打开文件夹失败',
    interrupted: '打开工作区时页面已关闭，请先检查侧栏中的会话，再重新拖入文件夹。',
  },
}

export interface FolderLaunchesOptions {
  queue: DesktopFolderOpenQueue
  chinese: boolean
  /** Whether the folder may become a workspace. */
  validate(folder: string): Promise<boolean>
  showWindow(): void
  /** Settles when the user has closed the box. */
  showError(title: string, text: string): Promise<void>
  logError(text: string): void
}

/** Gives the page the folders that the system has handed over, one by one, and tells of those that did not open. */
export class FolderLaunches {
  readonly #options: FolderLaunchesOptions
  /**
   * Typed by the English texts, so a key missing from the Chinese ones does not compile.
   */
  readonly #texts: (typeof TEXTS)['en']

  constructor(options: FolderLaunchesOptions) {
    this.#options = options
    this.#texts = TEXTS[options.chinese ? 'zh' : 'en']
  }

  async next(): Promise<DesktopFolderLaunch | null> {
    const { queue, showWindow } = this.#options
    // The request is active from here on. Even after an error the page must complete its id, or
    // `take` gives nothing more until an interrupt.
    const request = queue.take()
    if (!request) return null
    const { id, paths } = request
    try {
      showWindow()
      return { id, path: await this.#admit(paths) }
    } catch (error) {
      return { id, error: messageOf(error) }
    }
  }

  async complete(id: unknown, error: unknown): Promise<void> {
    const { queue, showError } = this.#options
    // Checked before the queue is touched, so a malformed report leaves the request active.
    // Undefined means success; null is rejected.
    if (error !== undefined && (typeof error !== 'string' || error.length > MAX_ERROR_LENGTH))
      throw new Error('Invalid folder-open error')
    // Throws on a wrong id, and then no box appears. The queue is free before the user closes the
    // box.
    queue.complete(id)
    if (error !== undefined) await showError(this.#texts.failed, error)
  }

  /** The page has gone, and with it the answer whether it had opened the folder. */
  interrupt(): void {
    const { queue, showError, logError } = this.#options
    if (!queue.interrupt()) return
    // Nobody waits for this box, so a rejection has to be caught here.
    showError(this.#texts.failed, this.#texts.interrupted).catch((error) =>
      logError(`kvr-plugin-desktop: the interrupted folder could not be told of: ${messageOf(error)}`),
    )
  }

  /**
   * The check that may ask the user comes last. An empty list becomes '', which
   * `existingDirectoryPaths` rejects with its own error because it is not absolute.
   */
  async #admit([folder = '', ...more]: readonly string[]): Promise<string> {
    if (more.length) throw new Error(this.#texts.several)
    if (!(await existingDirectoryPaths([folder])).length) throw new Error(this.#texts.missing)
    if (!(await this.#options.validate(folder))) throw new Error(this.#texts.refused)
    return folder
  }
}
