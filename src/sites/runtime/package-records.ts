import { hash } from 'node:crypto'
import path from 'node:path'
import { writeFileAtomic } from '@kestrove-ai/kvr-atomic-write'
import { WriteQueue } from 'durable-files'
import { z } from 'zod'
import { PRIVATE_FILE, PRIVATE_FOLDER } from '../../common/private-file.ts'
import { DependencySyncError } from '../errors.ts'
import { dependencyFingerprint, installationFingerprint, readText } from './package-inputs.ts'
import { holdsOnlyQuestions, removeSettings } from './pnpm-questions.ts'

const Fingerprint = z.string().regex(/^[0-9a-f]{64}$/)

const DependencyRecord = z.object({
  version: z.literal(1),
  /** Of the files that the installed packages belong to. */
  fingerprint: Fingerprint,
  /** Stays until packages are installed, also when the files are changed back. */
  pending: z.boolean(),
  installationFingerprint: Fingerprint.optional(),
})

type DependencyRecord = z.infer<typeof DependencyRecord>

/** Remembers for each project whether its packages are those that its files ask for. */
export class SiteDependencyState {
  readonly #directory: string
  /** By record. */
  readonly #queues = new Map<string, WriteQueue>()

  constructor(directory: string) {
    this.#directory = directory
  }

  path(root: string, platform = process.platform): string {
    const key = platform === 'win32' ? root.toLowerCase() : root
    return path.join(this.#directory, `${hash('sha256', key)}.json`)
  }

  async read(root: string): Promise<DependencyRecord | undefined> {
    const text = await readText(this.#directory, path.basename(this.path(root)))
    if (text === undefined) return undefined
    const { data } = DependencyRecord.safeParse(JSON.parse(text))
    if (!data) throw new DependencySyncError('依赖同步记录无效，请先检查客户端状态文件。')
    return data
  }

  async write(root: string, record: DependencyRecord): Promise<void> {
    const modes = { mode: PRIVATE_FILE, dirMode: PRIVATE_FOLDER }
    await writeFileAtomic(this.path(root), `${JSON.stringify(record)}\n`, modes)
  }

  /** `fingerprint` is that of the files with which the packages were installed. */
  async recordReady(root: string, fingerprint: string): Promise<void> {
    const installation = await installationFingerprint(root)
    if ((await dependencyFingerprint(root)) !== fingerprint) {
      throw new DependencySyncError('安装期间项目文件发生变化，已保留修改，请重新同步。')
    }
    await this.write(root, { version: 1, fingerprint, pending: false, installationFingerprint: installation })
  }

  /** Whether packages must be installed or verified before the site may run. A project is taken as it is first seen. */
  async pending(root: string): Promise<boolean> {
    return await this.mutate(root, async () => {
      const fingerprint = await dependencyFingerprint(root)
      const record = await this.read(root)
      const isPending = !!record && (record.pending || record.fingerprint !== fingerprint)
      if (!isPending && !record?.installationFingerprint) await this.recordReady(root, fingerprint)
      if (isPending && !record.pending) await this.write(root, { ...record, pending: true })
      return isPending
    })
  }

  /** For a project that is not pending, and stays that. */
  async removeQuestions(root: string): Promise<void> {
    await this.mutate(root, async () => {
      if (!(await holdsOnlyQuestions(root))) return
      await removeSettings(root)
      await this.recordReady(root, await dependencyFingerprint(root))
    })
  }

  /** Whether packages that match the lock file are good, as nothing else about their installation has changed. */
  async canAdopt(root: string): Promise<boolean> {
    return await this.mutate(root, async () => {
      const known = (await this.read(root))?.installationFingerprint
      return known !== undefined && known === (await installationFingerprint(root))
    })
  }

  async installed(root: string, fingerprint: string): Promise<void> {
    await this.mutate(root, () => this.recordReady(root, fingerprint))
  }

  /** Runs after all that was begun for the same record, however that ends. */
  async mutate<T>(root: string, operation: () => Promise<T>): Promise<T> {
    const key = this.path(root)
    const queue = this.#queues.get(key) ?? new WriteQueue()
    this.#queues.set(key, queue)
    return await queue.run(operation)
  }
}
