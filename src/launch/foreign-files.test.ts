import { statSync } from 'node:fs'
import path from 'node:path'
import { expect, test } from 'vitest'
import { testFolder } from '../common/test-folder.ts'
import { describeFailure, takesOverFiles } from './foreign-files.ts'

test('a failure over a file that belongs to somebody else comes with the command that gives it back', () => {
  const folder = testFolder({ mine: '' })
  const { uid } = statSync(folder)
  const refusal = Object.assign(new Error('permission denied'), { code: 'EACCES', path: path.join(folder, 'mine') })
  const failure = new Error('a file can’t be read', { cause: refusal })
  expect(describeFailure(failure, folder, uid + 1)).toMatch(`can’t be read\n\n`)
  expect(describeFailure(failure, folder, uid + 1)).toContain(`: '${folder}'`)
  expect(describeFailure(failure, folder, uid)).toBe('a file can’t be read')
  expect(describeFailure(failure, path.join(folder, 'other'), uid + 1)).toBe('a file can’t be read')
  expect(describeFailure(new Error('other', { cause: new Error('cause') }), folder, uid + 1)).toBe('other')
})

test('only sudo takes over files, and only where they are not the administrator’s', () => {
  const folder = testFolder()
  const isRoots = statSync(folder).uid === 0
  const notYetThere = path.join(folder, 'config', 'Velquarin')
  expect(takesOverFiles(notYetThere, { SUDO_UID: '1000' }, 0)).toBe(!isRoots)
  expect(takesOverFiles(notYetThere, {}, 0)).toBe(false)
  expect(takesOverFiles(notYetThere, { SUDO_UID: '1000' }, 1000)).toBe(false)
})
