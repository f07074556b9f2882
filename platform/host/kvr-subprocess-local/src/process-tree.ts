import { execFileSync, spawnSync } from 'node:child_process'
import { readdirSync, readFileSync } from 'node:fs'
import path from 'node:path'

/**
 * One child with everything it started. On POSIX the child leads a process group of its own; a
 * descendant that left the group still counts while its parent is known.
 */
export class ProcessTree {
  private readonly root: number
  /** Process id and start time: an id alone may belong to somebody else by now. */
  private readonly members = new Set<string>()

  constructor(root: number) {
    this.root = root
  }

  /** Whether anything runs. On Windows this only speaks of what outlives the child, which is then out of reach. */
  alive(): boolean {
    if (process.platform === 'win32') return false
    return (this.members.size > 0 || send(-this.root, 0)) && this.scan().length > 0
  }

  end(forced: boolean): void {
    if (process.platform === 'win32') {
      const force = forced ? ['/F'] : []
      // By its name alone Windows would look in the working directory first.
      const taskkill = path.join(process.env.SystemRoot || 'C:\\Windows', 'System32', 'taskkill.exe')
      spawnSync(taskkill, ['/PID', String(this.root), '/T', ...force], { windowsHide: true, stdio: 'ignore' })
      return
    }
    // Looked up before the first signal: an orphan can't be traced back.
    for (const { pid } of this.scan()) send(pid, forced ? 'SIGKILL' : 'SIGTERM')
  }

  private scan(): RunningProcess[] {
    const rows = runningProcesses()
    const found = new Map<number, RunningProcess>()
    const groups = new Set([this.root])
    const belongs = (row: RunningProcess) =>
      groups.has(row.group) || found.has(row.parent) || this.members.has(identity(row))
    for (let before = -1; before < found.size; ) {
      before = found.size
      for (const row of rows) {
        if (found.has(row.pid) || !belongs(row)) continue
        found.set(row.pid, row)
        groups.add(row.group)
      }
    }
    this.members.clear()
    for (const row of found.values()) this.members.add(identity(row))
    return [...found.values()]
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

/** Everything that runs; what has ended and only waits to be collected does not count. */
function runningProcesses(): RunningProcess[] {
  return process.platform === 'linux' ? processesOfLinux() : processesOfPs()
}

function processesOfLinux(): RunningProcess[] {
  return readdirSync('/proc')
    .filter((name) => /^\d+$/.test(name))
    .flatMap((name) => {
      try {
        const text = readFileSync(`/proc/${name}/stat`, 'latin1')
        // The name in parentheses may itself hold blanks and parentheses.
        const fields = text.slice(text.lastIndexOf(')') + 2).split(' ')
        const [state, parent, group] = fields
        if (state === 'Z' || state === 'X') return []
        return [{ pid: Number(name), parent: Number(parent), group: Number(group), started: fields[19]! }]
      } catch {
        return []
      }
    })
}

function processesOfPs(): RunningProcess[] {
  return execFileSync('ps', ['-axo', 'pid=,ppid=,pgid=,stat=,lstart='], { encoding: 'utf8', maxBuffer: 2 ** 24 })
    .split('\n')
    .flatMap((line) => {
      const [pid, parent, group, state, ...started] = line.trim().split(/\s+/)
      if (!state || state.startsWith('Z')) return []
      return [{ pid: Number(pid), parent: Number(parent), group: Number(group), started: started.join(' ') }]
    })
}
