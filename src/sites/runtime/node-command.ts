import path from 'node:path'
import { pathToFileURL } from 'node:url'
import { PRIVATE_PROGRAM, replacePrivateFileSync } from '../../common/private-file.ts'
import { preparePrivateDirectory } from '../../runtimes/command-files.ts'
import { sitePreload } from '../../runtimes/site-preload.ts'

const NODE_ENV = 'VLQ_DESKTOP_SITE_NODE'
const PRELOAD_ENV = 'VLQ_DESKTOP_SITE_PRELOAD'

interface NodeCommand {
  node: string
  /** Where the command is written. */
  folder: string
  searchPath: string | undefined
}

/**
 * Scripts and settings of a project may replace the `NODE_OPTIONS` by which its dev server gets our start-up script. With
 * these variables it finds a `node` that brings the script along all the same.
 */
export function ownNode({ node, folder, searchPath }: NodeCommand, platform: NodeJS.Platform): Record<string, string> {
  const isWindows = platform === 'win32'
  preparePrivateDirectory(folder)
  for (const [name, text] of isWindows ? [POSIX, BATCH] : [POSIX]) {
    replacePrivateFileSync(path.join(folder, name), text, PRIVATE_PROGRAM)
  }
  return {
    PATH: [folder, searchPath].filter(Boolean).join(isWindows ? ';' : ':'),
    [NODE_ENV]: node,
    [PRELOAD_ENV]: pathToFileURL(sitePreload(), { windows: isWindows }).href,
  }
}

const POSIX = ['node', `#!/bin/sh\nexec "$${NODE_ENV}" --import "$${PRELOAD_ENV}" "$@"\n`] as const
const BATCH = ['node.cmd', `@"%${NODE_ENV}%" --import "%${PRELOAD_ENV}%" %*\r\n`] as const
