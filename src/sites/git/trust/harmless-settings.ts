/** One setting of a repository, as Git itself writes its name. */
export interface GitSetting {
  key: string
  value: string
}

/** Of these settings, which stand together, all that are not harmless. */
export function risksAmong(settings: readonly GitSetting[]): GitSetting[] {
  const remotes = ['.', ...settings.flatMap(({ key }) => /^remote\.(.+)\.url$/s.exec(key)?.[1] ?? [])]
  return settings.filter(
    (setting) => !isHarmless(setting) && !(REMOTE.test(setting.key) && remotes.includes(setting.value)),
  )
}

/**
 * Whether a repository may say this without anybody being asked: it runs no program, leads to no other settings, and
 * changes neither whom Git takes for the cloud nor which files it protects. All that is not known here is asked about.
 */
function isHarmless({ key, value }: GitSetting): boolean {
  return HARMLESS.some(([keys, values]) => keys.test(key) && (!values || values.test(value)))
}

/** In the network. A place on this computer may lie in the project, where a push would run hooks of its own. */
const ADDRESS = /^(?:(?:https?|ssh|git):\/\/|(?:[\w.-]+@)?[\w.-]{2,}:(?!:|\/\/))/i

/** Filters that set themselves up in a repository, and a merge that leaves a file as it is. */
const COMMAND = /^(?:true|"?git-(?:lfs|crypt)"? (?:clean|smudge|filter-process|diff)(?: [\w%=-]+)*)$/

/** Settings that name another remote or, without one of that name, a place. */
const REMOTE = /^remote\.pushdefault$|^branch\..+\.(?:push)?remote$/

const HARMLESS: [keys: RegExp, values?: RegExp][] = [
  [
    /^core\.(?:abbrev|autocrlf|bare|bigfilethreshold|checkstat|commentchar|commitgraph|compression|eol|filemode|fscache|fsync\w*|hidedotfiles|ignorecase|logallrefupdates|longpaths|loosecompression|multipackindex|packed\w+|precomposeunicode|preloadindex|quotepath|repositoryformatversion|safecrlf|sharedrepository|sparsecheckout\w*|splitindex|symlinks|trustctime|untrackedcache|whitespace)$/,
  ],
  // Git's own, unlike any other value.
  [/^core\.fsmonitor$/, /^(?:true|false)$/],
  [/^extensions\.(?:compatobjectformat|objectformat|preciousobjects|refstorage|relativeworktrees|worktreeconfig)$/],
  [/^remote\..+\.(?:push)?url$/, ADDRESS],
  [/^remote\..+\.(?:fetch|[a-z]+-resolved|prune|prunetags|puttykeyfile|skipdefaultupdate|skipfetchall|tagopt)$/],
  [REMOTE, ADDRESS],
  // Options of a merge can have it take any file of the user's for its message.
  [/^branch\.(?:.+\.(?!(?:(?:push)?remote|mergeoptions)$))?[\w-]+$/],
  [/^(?:user|author|committer)\.(?:name|email|signingkey|useconfigonly)$/],
  [/^(?:commit|tag)\.gpgsign$/],
  // The application only ever asks its own.
  [/^credential\.helper$/, /^[\w-]*(?: --timeout[ =]\d+)?$/],
  [/^credential\.(?:.+\.)?(?:provider|usehttppath|username)$/],
  [/^filter\..+\.(?:clean|smudge|process)$|^merge\..+\.driver$|^diff\..+\.textconv$/, COMMAND],
  [/^filter\..+\.required$|^merge\..+\.(?:name|recursive)$|^diff\..+\.(?:binary|cachetextconv|x?funcname|wordregex)$/],
  [/^lfs\.(?:repositoryformatversion|(?:.+\.)?(?:access|locksverify))$/],
  [/^submodule\.(?:recurse|active|.+\.(?:active|branch|ignore|url))$/],
  [/^submodule\..+\.update$/, /^(?:checkout|merge|none|rebase)$/],
  // Git calls some of its own commands by names with a dash, and would take an alias for them.
  [/^alias\.(?!lfs$)\w+$/],
  [
    /^(?:advice|bugtraq|color|column|feature|gc(?!\.recentobjectshook$)|gitflow|index|maintenance|rerere|status|tgit)\./,
  ],
  [/^(?:fetch|pull|push)\.(?:autosetupremote|default|ff|followtags|parallel|prune|prunetags|rebase)$/],
  [/^(?:diff|merge|rebase)\.(?:algorithm|auto\w+|color\w+|conflictstyle|ff|renames|renamelimit|stat|updaterefs)$/],
  [/^gui\.(?:encoding|geometry|wmstate)$|^i18n\.\w+$|^init\.defaultbranch$|^log\.\w+$/],
  [
    /^http\.(?:lowspeedlimit|lowspeedtime|maxrequests|postbuffer|version)$|^pack\.(?:\w+limit|\w+memory|threads|window)$/,
  ],
]
