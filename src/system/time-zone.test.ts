/*
 * Checks that a running Node process takes up a time zone that changes beneath it. A child process
 * runs in its own mount namespace with a temporary folder over `/etc`, so it can swap `localtime`
 * without touching the machine's, and it prints the zone before and after.
 */
import { spawnSync } from 'node:child_process'
import { symlinkSync } from 'node:fs'
import path from 'node:path'
import { expect, test } from 'vitest'
import { testFolder } from '../common/test-folder.ts'

/** In a view of the disk that only the command has. */
const inOwnView = (command: string) => spawnSync('unshare', ['-rm', 'sh', '-c', command], { encoding: 'utf8' })

// Without `unshare` or the right to mount, the status is not 0 and the test is skipped.
test.skipIf(inOwnView('mount --bind /tmp /etc').status !== 0)(
  'the time zone is that of the system, also after it has changed',
  () => {
    const folder = testFolder()
    symlinkSync('/usr/share/zoneinfo/Asia/Tokyo', path.join(folder, 'localtime'))
    const script = `
      import { rmSync, symlinkSync } from 'node:fs'
      import { setTimeout as sleep } from 'node:timers/promises'
      import { followTimeZone } from ${JSON.stringify(path.join(import.meta.dirname, 'time-zone.ts'))}
      const here = () => new Intl.DateTimeFormat().resolvedOptions().timeZone
      const before = here()
      const stop = followTimeZone(1)
      rmSync('/etc/localtime')
      symlinkSync('/usr/share/zoneinfo/Europe/Berlin', '/etc/localtime')
      for (let look = 0; look < 500 && here() === before; look += 1) await sleep(10)
      stop()
      console.log(before, here())`
    // The script stands in single quotes for the shell, so its own become double. TZ is removed
    // because a zone set there would be left alone.
    const environment = `env -u TZ ${process.execPath} --input-type=module -e '${script.replaceAll("'", '"')}'`
    const { stdout, stderr } = inOwnView(`mount --bind ${folder} /etc && ${environment}`)
    expect(stdout, stderr).toBe('Asia/Tokyo Europe/Berlin\n')
  },
)
