import { execFile } from 'node:child_process'
import { renameSync } from 'node:fs'
import { readdir, rm } from 'node:fs/promises'
import path from 'node:path'
import { promisify } from 'node:util'
import { resourcesPath } from './places.ts'

type Run = (command: string, args: readonly string[]) => Promise<{ stdout: string }>

const runningBundle = () => path.resolve(resourcesPath, '..', '..')

/** Answers the application that the archive holds, if whoever has signed the running one has signed it too. */
export async function unpackMacApplication(
  archive: string,
  running = runningBundle(),
  run: Run = promisify(execFile),
): Promise<string> {
  const folder = path.join(path.dirname(archive), 'unpacked')
  await rm(folder, { recursive: true, force: true })
  await run('/usr/bin/ditto', ['-x', '-k', archive, folder])
  const name = (await readdir(folder)).find((entry) => entry.endsWith('.app'))
  if (!name) throw new Error('The release holds no application')
  const { stdout } = await run('/usr/bin/codesign', ['--display', '--requirements', '-', running])
  const requirement = /^designated => (.+)$/m.exec(stdout)?.[1]
  if (!requirement) throw new Error('This application is not signed')
  const application = path.join(folder, name)
  await run('/usr/bin/codesign', ['--verify', '--deep', '--strict', '-R', `=${requirement}`, application])
  return application
}

/** A running application may be moved. It stays beside the download until the next one. */
export function replaceMacApplication(application: string, running = runningBundle()) {
  const former = path.join(path.dirname(application), 'former')
  renameSync(running, former)
  try {
    renameSync(application, running)
  } catch (error) {
    renameSync(former, running)
    throw error
  }
}
