import { spawnSync } from 'node:child_process'
import { readdirSync, readFileSync } from 'node:fs'
import path from 'node:path'

/** How long a member of an old tree may start others unseen. */
const LONGEST_LOOK_AWAY_MS = 30_000

/** In the environment of a child, and so of all that it starts: the name of its tree. */
export const TREE_ENV = 'KVR_SUBPROCESS_TREE'

/**
 * One child with everything it started. On POSIX the child leads a process group of its own; a descendant that left the
 * group still counts while its parent is known, and on Linux after that, too.
 */
export class ProcessTree {
  readonly #root: number
  readonly #name: string
  /** Process id and start time: an id alone may belong to somebody else by now. */
  readonly #members = new Set<string>()
  readonly #startedAt = performance.now()
  #lookedAt = 0
  readonly #groupGone: () => void
  #isGroupGone = false

  /** `groupGone` is told as soon as the child's group is known to have ended, which can be long before the tree does. */
  constructor(root: number, name: string, groupGone = () => {}) {
    this.#root = root
    this.#name = name
    this.#groupGone = groupGone
  }

  /** Whether anything runs. On Windows this only speaks of what outlives the child, which is then out of reach. */
  alive(): boolean {
    if (process.platform === 'win32') return false
    if (!this.#mayHaveChanged() && this.#isKnownAlive()) return true
    return (this.#members.size > 0 || this.#hasGroup() || this.#named().length > 0) && this.#scan().length > 0
  }

  end(forced: boolean): void {
    if (process.platform === 'win32') {
      const force = forced ? ['/F'] : []
      // By its name alone Windows would look in the working directory first.
      const taskkill = path.join(process.env.SystemRoot || 'C:\\Windows', 'System32', 'taskkill.exe')
      spawnSync(taskkill, ['/PID', String(this.#root), '/T', ...force], { windowsHide: true, stdio: 'ignore' })
      return
    }
    // Looked up before the first signal: an orphan can't be traced back.
    for (const { pid } of this.#scan()) send(pid, forced ? 'SIGKILL' : 'SIGTERM')
  }

  /** To look at everything that runs takes long, and a server that a command has left behind may run for weeks. */
  #mayHaveChanged(): boolean {
    const now = performance.now()
    return now - this.#lookedAt > Math.min(LONGEST_LOOK_AWAY_MS, (now - this.#startedAt) / 10)
  }

  /** Whether the child's group goes on. Once it has ended, its number may be given to somebody else. */
  #hasGroup(): boolean {
    if (!this.#isGroupGone && !send(-this.#root, 0)) {
      this.#isGroupGone = true
      this.#groupGone()
    }
    return !this.#isGroupGone
  }

  #isKnownAlive(): boolean {
    const pids = [...this.#members].map((member) => Number.parseInt(member, 10))
    return pids.length > 0 && runningProcesses(pids).some((row) => this.#members.has(identity(row)))
  }

  #scan(): RunningProcess[] {
    this.#lookedAt = performance.now()
    const rows = runningProcesses()
    const found = new Map<number, RunningProcess>()
    const groups = new Set(this.#hasGroup() ? [this.#root] : [])
    const named = new Set(this.#named())
    const belongs = (row: RunningProcess) =>
      groups.has(row.group) || found.has(row.parent) || named.has(row.pid) || this.#members.has(identity(row))
    for (let before = -1; before < found.size; ) {
      before = found.size
      for (const row of rows) {
        if (found.has(row.pid) || !belongs(row)) continue
        found.set(row.pid, row)
        groups.add(row.group)
      }
    }
    this.#members.clear()
    for (const row of found.values()) this.#members.add(identity(row))
    return [...found.values()]
  }

  /** Those that carry the name of this tree, whoever their parent is by now. Only Linux shows it. */
  #named(): number[] {
    if (process.platform !== 'linux') return []
    const mark = `${TREE_ENV}=${this.#name}\0`
    // Ids are given in a row, so those below the child's are older than it, until they begin again.
    const last = Number(read('/proc/loadavg').trim().split(' ').at(-1))
    const mayBelong = (pid: number) => pid > this.#root || !(last > this.#root)
    return processIds().filter((pid) => mayBelong(pid) && read(`/proc/${pid}/environ`).includes(mark))
  }
}

interface RunningProcess {
  pid: number
  parent: number
  group: number
  started: string
}

function identity(row: RunningProcess): string {
  return `${row.pid} ${row.started}`
}

function send(pid: number, signal: NodeJS.Signals | 0): boolean {
  try {
    return process.kill(pid, signal)
  } catch (error) {
    return (error as NodeJS.ErrnoException).code !== 'ESRCH'
  }
}

/** Everything that runs, or what does so of these; what has ended and only waits to be collected does not count. */
function runningProcesses(pids?: readonly number[]): RunningProcess[] {
  return process.platform === 'linux' ? processesOfLinux(pids) : processesOfPs(pids)
}

function processesOfLinux(pids: readonly number[] = processIds()): RunningProcess[] {
  return pids.flatMap((pid) => {
    const text = read(`/proc/${pid}/stat`)
    // The name in parentheses may itself hold blanks and parentheses.
    const fields = text.slice(text.lastIndexOf(')') + 2).split(' ')
    const [state, parent, group] = fields
    if (!text || state === 'Z' || state === 'X') return []
    return [{ pid, parent: Number(parent), group: Number(group), started: fields[19]! }]
  })
}

function processIds(): number[] {
  return readdirSync('/proc')
    .filter((name) => /^\d+$/.test(name))
    .map(Number)
}

/** Nothing of a process that has ended meanwhile, or is somebody else's. */
function read(file: string): string {
  try {
    return readFileSync(file, 'latin1')
  } catch {
    return ''
  }
}

function processesOfPs(pids?: readonly number[]): RunningProcess[] {
  const which = pids ? ['-p', pids.join()] : ['-ax']
  // It fails when none of them runs.
  return spawnSync('ps', [...which, '-o', 'pid=,ppid=,pgid=,stat=,lstart='], { encoding: 'utf8', maxBuffer: 2 ** 24 })
    .stdout.split('\n')
    .flatMap((line) => {
      const [pid, parent, group, state, ...started] = line.trim().split(/\s+/)
      if (!state || state.startsWith('Z')) return []
      return [{ pid: Number(pid), parent: Number(parent), group: Number(group), started: started.join(' ') }]
    })
}
