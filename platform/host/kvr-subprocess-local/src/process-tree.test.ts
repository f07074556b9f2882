/*
 * Checks with real shells how a ProcessTree decides that something still runs. One test compares
 * the cost of a full look at the system with the cheap repeat that asks only for known members.
 * The other gives a tree a number that has no group yet and only then makes the group.
 */
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { setTimeout as delay } from 'node:timers/promises'
import { expect, onTestFinished, test, vi } from 'vitest'
import { posixTest } from '../../../../tests/posix-test.ts'
import { ProcessTree } from './process-tree.ts'

posixTest('a server that a command has left behind is watched without a look at everything that runs', async () => {
  const command = spawn('/bin/sh', ['-c', 'sleep 100 &'], { detached: true, stdio: 'ignore' })
  const tree = new ProcessTree(command.pid!, 'server')
  onTestFinished(() => tree.end(true))
  await once(command, 'exit')
  // A tree looks at everything again after a tenth of its age, so at 500 ms the calls within about
  // 50 ms after a full look take the short path.
  await delay(500)
  const fastest = (isAlive: () => boolean) =>
    Math.min(
      ...Array.from({ length: 20 }, () => {
        const start = performance.now()
        expect(isAlive()).toBe(true)
        return performance.now() - start
      }),
    )
  const first = fastest(() => new ProcessTree(command.pid!, 'server').alive())
  expect(fastest(() => tree.alive())).toBeLessThan(first / 3)

  tree.end(true)
  await expect.poll(() => tree.alive()).toBe(false)
})

test.runIf(process.platform === 'linux')(
  'a stranger that is given the number of a group that has ended is left alone',
  async () => {
    // It has the number from the beginning, and makes a group of it when it is told to.
    const stranger = spawn('/bin/sh', ['-c', 'read go; exec setsid sleep 100'], { stdio: ['pipe', 'ignore', 'ignore'] })
    onTestFinished(() => void stranger.kill('SIGKILL'))
    const groupGone = vi.fn()
    const tree = new ProcessTree(stranger.pid!, 'ended', groupGone)
    expect(tree.alive()).toBe(false)
    expect(groupGone).toHaveBeenCalledOnce()
    stranger.stdin.end('\n')
    await expect.poll(() => process.kill(-stranger.pid!, 0)).toBe(true)
    // The number answers to a signal by now, but the tree has noted the end of its group for good.
    expect(tree.alive()).toBe(false)
    tree.end(true)
    await delay(100)
    expect([stranger.exitCode, stranger.signalCode]).toEqual([null, null])
  },
)
