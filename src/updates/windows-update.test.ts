/*
 * Tests the way of a Windows release from the feed's entry to a verified installer. It first reads
 * candidates from announced files, then validates real files in test folders, and last checks
 * signature answers. PowerShell itself never runs: a function in its place records the command and
 * returns a prepared answer.
 */
import { hash } from 'node:crypto'
import { symlinkSync, writeFileSync } from 'node:fs'
import path from 'node:path'
import { expect, test } from 'vitest'
import { posixTest } from '../../tests/posix-test.ts'
import { testFolder } from '../common/test-folder.ts'
import { windowsProgram } from './test-release-feed.ts'
import {
  assertWindowsSignature,
  signatureScript,
  verifyWindowsUpdateSignature,
  WINDOWS_UPDATE_PUBLISHER_SUBJECT,
} from './windows-signature.ts'
import { createWindowsUpdateCandidate, validateWindowsUpdateArtifact } from './windows-update.ts'

const filename = 'Velquarin-1.1.0-x64-Setup.exe'
const digest = (bytes: Buffer) => hash('sha512', bytes, 'base64')
/**
 * Only the form of a digest matters to createWindowsUpdateCandidate, so it needn't belong to a
 * file of 10 bytes.
 */
const sha512 = digest(Buffer.from(''))

test('a release for Windows is one installer of the expected name, size and digest', () => {
  const file = { url: filename, size: 10, sha512 }
  const read = (changes: object, version = '1.1.0') =>
    createWindowsUpdateCandidate({ version, files: [{ ...file, ...changes }] })
  expect(read({})).toEqual({ version: '1.1.0', filename, size: 10, sha512 })
  expect(read({ size: 2 ** 30 })).toBeDefined()
  // Each entry breaks one rule. Cutting two characters takes only the "==" padding: the text still
  // decodes to 64 bytes, but encoding them again gives another text. The 63 bytes fail by their
  // length.
  const wrong = [
    { url: `app/${filename}` },
    { url: filename.toLowerCase() },
    { size: 0 },
    { size: 1.5 },
    { size: 2 ** 30 + 1 },
    { sha512: sha512.slice(0, -2) },
    { sha512: Buffer.alloc(63).toString('base64') },
  ]
  expect(wrong.filter((changes) => read(changes))).toEqual([])
  // The file's name still says 1.1.0, so it doesn't fit this version.
  expect(read({}, '1.1.1')).toBeUndefined()
  expect(createWindowsUpdateCandidate({ version: '1.1.0', files: [file, file] })).toBeUndefined()
})

test('only the announced file, whole and a program, is an installer', async () => {
  const good = windowsProgram('1.1.0')
  const changed = (change: (bytes: Buffer) => void) => {
    const bytes = Buffer.from(good)
    change(bytes)
    return bytes
  }
  // By default the announced size and digest are those of the written bytes, so a refusal then
  // comes from the program check. Passing other announced bytes tests size and digest instead.
  const validate = async (bytes: Buffer, announced = bytes, name = filename, signal = new AbortController().signal) => {
    const installer = path.join(testFolder(), name)
    writeFileSync(installer, bytes)
    const candidate = { version: '1.1.0', filename, size: announced.length, sha512: digest(announced) }
    await validateWindowsUpdateArtifact(installer, candidate, signal)
  }
  await validate(good)
  const refused = 'The downloaded update installer failed validation.'
  // The four bytes of the second mark would end past the file: an offset of length - 3 is above
  // the limit of size - 4.
  const beyond = changed((bytes) => bytes.writeUInt32LE(bytes.length - 3, 60))
  const otherMark = changed((bytes) => bytes.write('NE', 64))
  for (const bytes of [beyond, otherMark, Buffer.from('MZ'), changed((bytes) => bytes.write('ZM'))])
    await expect(validate(bytes)).rejects.toThrow(refused)
  // Size and name agree here, so only the digest can tell the two apart.
  await expect(
    validate(
      good,
      changed((bytes) => bytes.write('x', 100)),
    ),
  ).rejects.toThrow(refused)
  await expect(validate(good, good.subarray(1))).rejects.toThrow(refused)
  await expect(validate(good, good, 'other.exe')).rejects.toThrow(refused)
  // An abort has to come through as itself and not as an invalid installer, or a cancelled update
  // would look like a damaged one.
  await expect(validate(good, good, filename, AbortSignal.abort())).rejects.toThrow('aborted')

  // The link has the right name and leads to a good program. It is refused because lstat looks at
  // the link itself, which is no regular file.
  const folder = testFolder({ real: '' })
  writeFileSync(path.join(folder, 'real'), good)
  symlinkSync('real', path.join(folder, filename))
  const candidate = { version: '1.1.0', filename, size: good.length, sha512: digest(good) }
  const link = validateWindowsUpdateArtifact(path.join(folder, filename), candidate, new AbortController().signal)
  await expect(link).rejects.toThrow(refused)
})

const installer = 'C:\\Users\\O’Brien\\update\\Setup.exe'
const thumbprint = 'aB'.repeat(20)
/**
 * The path is in upper case and the thumbprint mixes cases, so accepting this answer also shows
 * that case doesn't matter in either.
 */
const signature = {
  Status: 0,
  Path: installer.toUpperCase(),
  Subject: WINDOWS_UPDATE_PUBLISHER_SUBJECT,
  Thumbprint: thumbprint,
  Timestamp: thumbprint,
}

test('an installer is signed by the publisher, with a timestamp, or refused', () => {
  assertWindowsSignature(`\ufeff${JSON.stringify(signature)}`, installer)
  for (const changes of [
    { Status: 1 },
    { Path: 'C:\\other.exe' },
    { Path: 'Setup.exe' },
    { Subject: 'CN=somebody' },
    { Thumbprint: null },
    { Timestamp: null },
  ])
    expect(() => assertWindowsSignature(JSON.stringify({ ...signature, ...changes }), installer)).toThrow('policy')
  expect(() => assertWindowsSignature('[]', installer)).toThrow('Invalid Authenticode response')
})

posixTest('Windows is asked without a shell, and no name of a folder becomes a part of the script', async () => {
  // PowerShell takes typographic single quotes for quotes as well, so each of them has to be
  // doubled like the plain one.
  expect(signatureScript("C:\\it's ‘a’ ‚b‛")).toContain("-LiteralPath 'C:\\it''s ‘‘a’’ ‚‚b‛‛'\n")
  const answer = { exitCode: 0, signal: null, stdout: JSON.stringify(signature), stderr: '' }
  const asked: string[][] = []
  const verify = (changes: object, platform: NodeJS.Platform = 'win32') =>
    verifyWindowsUpdateSignature(installer, undefined, platform, async (command, args, { env }) => {
      asked.push([command, ...args])
      // A failure here is caught by verifyWindowsUpdateSignature and shows up as false in the
      // first verify below.
      expect(Object.keys(env!)).not.toContain('PSMODULEPATH')
      return { ...answer, ...changes }
    })
  process.env.PSMODULEPATH = 'elsewhere'
  expect(await verify({})).toBe(true)
  delete process.env.PSMODULEPATH
  // The three holes skip the flags that stand between the command and the encoded script.
  const [command, , , , script] = asked[0]!
  expect(command).toBe('C:\\Windows\\System32\\WindowsPowerShell\\v1.0\\powershell.exe')
  expect(Buffer.from(script!, 'base64').toString('utf16le')).toContain(signatureScript(installer))
  for (const changes of [{ exitCode: 1 }, { stderr: 'a warning' }, { stopped: 'timeout' }, { stdout: '{' }])
    expect(await verify(changes)).toBe(false)
  // The platform is refused before the run function is called.
  expect(await verify({}, 'linux')).toBe(false)
})
