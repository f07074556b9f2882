import { existsSync } from 'node:fs'
import path from 'node:path'
import { locate } from '@kestrove-ai/kvr-fs'

/**
 * Files from which the user's other programs take commands without asking: Git, shells, package managers, editors, and
 * the system when somebody signs in. Written with `/`, by the end of the path or the folder on the way.
 */
const COMMAND_FILES = [
  String.raw`\.git(/.*)?`,
  String.raw`\.(gitconfig|husky/.*|githooks/.*|ssh/.*|envrc|vimrc|exrc|gdbinit|inputrc)`,
  String.raw`\.config/(git|fish|nushell|pip|autostart|systemd|environment\.d)/.*`,
  String.raw`\.(bash|zsh|ksh|csh|tcsh)(rc|env|_profile|_login|_logout|_aliases)`,
  String.raw`\.(profile|zprofile|zlogin|zlogout|xprofile|xinitrc|xsession|xsessionrc)`,
  String.raw`(microsoft\.\w+_)?profile\.ps1`,
  String.raw`\.(npmrc|yarnrc|yarnrc\.yml|yarn/.*|pnpmfile\.[cm]?js|pypirc|cargo/config|cargo/config\.toml)`,
  String.raw`(pnpm-workspace\.yaml|bunfig\.toml|pip\.conf|pip\.ini)`,
  // Installing packages builds the first, and pnpm takes the others for a `package.json`.
  String.raw`(binding\.gyp|package\.(json5|yaml))`,
  String.raw`\.(vscode|idea|devcontainer)/.*`,
  String.raw`\.local/(bin|share/applications)/.*`,
  'library/launch(agents|daemons)/.*',
  'start menu/programs/startup/.*',
]

const PATTERN = new RegExp(`/(${COMMAND_FILES.join('|')})$`, 'i')

/** What systems leave out of a name: invisible letters on macOS; on Windows dots at the end, and all after a colon. */
const IGNORED = /\p{Default_Ignorable_Code_Point}|(?<=[^\\/]{2}):[^\\/]*|[. ]+(?=[\\/]|$)/gu

export function becomesCommand(target: string): boolean {
  return PATTERN.test(plain(target))
}

/**
 * The `.env` of the folder where this application was started, or the file behind it. The next start takes from it which
 * model hears all conversations.
 */
export async function isReadAtStart(target: string): Promise<boolean> {
  // Fails only for what no tool may change anyway, and where the folder is gone.
  const settings = await locate(process.cwd(), '.env').catch(() => undefined)
  return settings !== undefined && plain(settings.target) === plain(target)
}

/** One spelling for all by which some system finds the same file. */
function plain(target: string): string {
  return target.normalize().replace(IGNORED, '').replaceAll('\\', '/').toLowerCase()
}

/**
 * The folder on the way to the file that Git takes for a repository, whatever its name, once the file is there. Git does
 * what the settings in such a folder say when anybody asks it anything there.
 */
export function repositoryAround(target: string): string | undefined {
  for (let folder = path.dirname(target); folder !== path.dirname(folder); folder = path.dirname(folder)) {
    const [next = ''] = path.relative(folder, target).replace(IGNORED, '').split(path.sep)
    const has = (name: string) => next.toLowerCase() === name.toLowerCase() || existsSync(path.join(folder, name))
    if (has('HEAD') && (has('commondir') || (has('objects') && has('refs')))) return folder
  }
  return undefined
}

const INSTALL_SCRIPTS = [
  'preinstall',
  'install',
  'postinstall',
  'preprepare',
  'prepare',
  'postprepare',
  'prepublish',
  'predependencies',
  'dependencies',
  'postdependencies',
  'pnpm:devPreinstall',
]

/** What package managers run of a `package.json` when they install. */
export function installScripts(manifest: string): string {
  try {
    const { scripts } = JSON.parse(manifest.replace(/^\ufeff/, ''))
    return JSON.stringify(INSTALL_SCRIPTS.map((name) => scripts?.[name]))
  } catch {
    return installScripts('{}')
  }
}
