/** How the host and the desktop store the name of the workspace that they made themselves. */
const DEFAULT_TITLES: readonly string[] = ['default-workspace', '默认工作区']

/** The title as it is shown: the workspace for those who have chosen none is named in the user's language. */
export function workspaceDisplayTitle(storedTitle: string, titleOfDefault: string): string {
  return DEFAULT_TITLES.includes(storedTitle) ? titleOfDefault : storedTitle
}

/** The last name of a path. */
export function workspaceTitleOf(path: string): string {
  return path
    .replace(/[\\/]+$/, '')
    .split(/[\\/]/)
    .at(-1)!
}

export function workspaceLabel(path = ''): string {
  return workspaceTitleOf(path) || path
}

/** Answers what finds the nearest of the candidates that a path lies in. It looks only at the folders above the path. */
export function owningParentFolder(candidates: readonly string[]): (path: string) => string | undefined {
  const folders = new Map(candidates.toReversed().map((candidate) => [comparable(candidate), candidate]))
  return (path) => {
    let folder = comparable(path)
    while (folder.includes('/')) {
      folder = folder.slice(0, folder.lastIndexOf('/'))
      const found = folders.get(folder)
      if (found !== undefined) return found
    }
    return undefined
  }
}

/** With "~" for the user's home. Windows has no such name. */
export function abbreviateHomePath(path: string, home = ''): string {
  const folder = home.replace(/\/+$/, '')
  if (!folder || isWindowsPath(path) || isWindowsPath(home)) return path
  if (path.replace(/\/+$/, '') === folder) return '~'
  return path.startsWith(`${folder}/`) ? `~${path.slice(folder.length)}` : path
}

function comparable(path: string): string {
  return (isWindowsPath(path) ? path.replaceAll('\\', '/') : path).replace(/\/+$/, '')
}

function isWindowsPath(path: string): boolean {
  return /^([a-z]:[\\/]|\\\\)/i.test(path)
}
