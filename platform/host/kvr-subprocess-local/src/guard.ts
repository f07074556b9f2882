import type { ChildProcess } from 'node:child_process'
import { spawn } from 'node:child_process'

/** Reads which process groups begin and end. When its input closes, the host has gone, and it ends what is left. */
const SCRIPT = `
trap '' HUP INT TERM
groups=
while read -r change group; do
  others=
  for one in $groups; do [ "$one" = "$group" ] || others="$others $one"; done
  groups=$others
  [ "$change" = ended ] || groups="$groups $group"
done
[ -n "$groups" ] || exit 0
for one in $groups; do kill -s TERM -- "-$one"; done
sleep 2
for one in $groups; do kill -s KILL -- "-$one"; done`

/** A small process beside the host, which ends process groups when the host was killed and could end nothing itself. */
export class Guard {
  #process: ChildProcess | undefined

  /** Until the answer is called, which must happen before the group's number can belong to somebody else. */
  watch(group: number): () => void {
    this.#process ??= this.#start()
    const { stdin } = this.#process
    let isWatched = true
    stdin?.write(`began ${group}\n`)
    return () => {
      if (isWatched) stdin?.write(`ended ${group}\n`)
      isWatched = false
    }
  }

  /** In a session of its own: whoever ends the host with all of its group means the children, too. */
  #start(): ChildProcess {
    const child = spawn('/bin/sh', ['-c', SCRIPT], { cwd: '/', stdio: ['pipe', 'ignore', 'ignore'], detached: true })
    const forget = () => {
      if (this.#process === child) this.#process = undefined
    }
    child.once('error', forget)
    child.once('exit', forget)
    child.stdin?.on('error', forget)
    child.unref()
    ;(child.stdin as unknown as { unref(): void } | undefined)?.unref()
    return child
  }
}
