import { chmodSync, existsSync, readFileSync, rmSync, utimesSync, writeFileSync } from 'node:fs'
import path from 'node:path'
import { expect, test, vi } from 'vitest'
import { writeFiles } from '../../common/test-folder.ts'
import { fastForward } from './fast-forward.ts'
import { endInterruptedWrites, noteWrites } from './interrupted-writes.ts'
import { assertNoSiteSaveRecovery } from './save-journal.ts'
import { testCloud, testGitRuntime, testSave } from './test-git.ts'

/** A copy, and the commit of somebody else that it lacks. */
async function testUpdate(theirFiles: Record<string, string>, ignored = '') {
  const runtime = await testGitRuntime()
  const { remoteUrl, copy } = testCloud({ 'a.html': 'first\n', 'gone.html': 'first\n', 'kept.html': 'first\n' })
  const mine = copy()
  const theirs = copy()
  rmSync(path.join(theirs.root, 'gone.html'))
  const newest = theirs.commit(theirFiles)
  theirs.git('push', '--quiet')
  const first = mine.git('rev-parse', 'HEAD')
  mine.git('fetch', '--quiet')
  const { root } = mine
  const gitDir = path.join(root, '.git')
  writeFiles(root, { '.git/info/exclude': ignored })
  const update = (signal?: AbortSignal) =>
    fastForward(root, testSave(runtime, mine, remoteUrl, { signal }).context.run, newest)
  /** What every save and pull does first. */
  const enter = async () => {
    await assertNoSiteSaveRecovery(gitDir)
    await endInterruptedWrites({ runtime, root, gitDir })
  }
  const read = (name: string) => readFileSync(path.join(root, name), 'utf8')
  const isNoted = () => existsSync(path.join(gitDir, 'vlq-writing.json'))
  /** Has something done right after each Git command that has `part` in it. The answer ends that. */
  const afterGit = (part: string, does: string) => {
    const { bootstrap } = runtime
    const { gitExecutable } = bootstrap
    const script = path.join(bootstrap.pathDirs[0]!, 'watched-git')
    const lines = [`'${gitExecutable}' "$@"`, 'code=$?', `cd '${root}'`, `case "$*" in *${part}*) ${does};; esac`]
    writeFileSync(script, ['#!/bin/sh', ...lines, 'exit $code', ''].join('\n'), { mode: 0o700 })
    bootstrap.gitExecutable = script
    return () => {
      bootstrap.gitExecutable = gitExecutable
    }
  }
  return { ...mine, gitDir, first, newest, update, enter, read, isNoted, afterGit }
}

test('a file that Git ignores is never replaced by one of the cloud', async () => {
  const { git, first, update, read, root, isNoted } = await testUpdate({ '.env': 'theirs\n', 'a.html': 'a' }, '.env\n')
  writeFiles(root, { '.env': 'secret\n' })
  await expect(update()).rejects.toThrow('云端有新文件与本机未纳入 Git 的文件同名：.env。')
  expect([read('.env'), read('a.html'), git('rev-parse', 'HEAD'), isNoted()]).toEqual([
    'secret\n',
    'first\n',
    first,
    false,
  ])
  rmSync(path.join(root, '.env'))
  await update()
  expect([read('.env'), git('status', '--short'), isNoted()]).toEqual(['theirs\n', '', false])
})

test('a page that Git can’t remove is named, and goes as soon as nothing holds it', async () => {
  const { git, newest, update, enter, isNoted, afterGit } = await testUpdate({ 'a.html': 'second\n' })
  const release = afterGit('--ff-only', 'echo first > gone.html')
  await expect(update()).rejects.toThrow('无法更新文件：gone.html。')
  expect(git('status', '--short')).toBe('?? gone.html')
  release()
  await enter()
  expect([git('status', '--short'), git('rev-parse', 'HEAD'), isNoted()]).toEqual(['', newest, false])
})

test('what Git had written when it was killed, or failed, is no work of the user', async () => {
  const files = { 'a.html': 'second\n', 'b/new.html': 'new\n', 'slow.html': 'slow\n', 'z.html': 'last\n' }
  const { git, root, first, newest, update, enter, isNoted } = await testUpdate(files)
  writeFiles(root, { '.git/info/attributes': 'slow.html filter=slow\n' })
  const takeBack = async () => {
    git('config', '--remove-section', 'filter.slow')
    expect(git('status', '--short')).toContain('a.html')
    await enter()
    expect([git('status', '--short'), git('rev-parse', 'HEAD'), isNoted()]).toEqual(['', first, false])
  }
  git('config', 'filter.slow.smudge', 'touch .git/asked; exec sleep 60')
  const stop = new AbortController()
  const updated = update(stop.signal).catch((failure) => failure)
  await vi.waitFor(() => expect(existsSync(path.join(root, '.git/asked'))).toBe(true), { timeout: 20_000 })
  stop.abort()
  expect(await updated).toBeInstanceOf(Error)
  await takeBack()
  // As where the disk is full.
  git('config', 'filter.slow.smudge', 'false')
  git('config', 'filter.slow.required', 'true')
  await expect(update()).rejects.toThrow('slow.html')
  await takeBack()
  await update()
  expect([git('status', '--short'), git('rev-parse', 'HEAD')]).toEqual(['', newest])
})

test('a page whose place a folder has taken comes back, unless the user has put something there', async () => {
  const { git, root, gitDir, first, newest, enter } = await testUpdate({ 'gone.html/index.html': 'new\n' })
  const status = async () => {
    await noteWrites(gitDir, { from: first, to: newest })
    rmSync(path.join(root, 'gone.html'))
    writeFiles(root, { 'gone.html/index.html': 'new\n', ...own })
    await enter()
    return git('status', '--short')
  }
  let own = {}
  expect(await status()).toBe('')
  own = { 'gone.html/own': '' }
  expect([await status(), existsSync(path.join(root, 'gone.html/own'))]).toEqual(['D gone.html', true])
  // And the other way round.
  rmSync(path.join(root, 'gone.html'), { recursive: true })
  git('checkout', '--quiet', newest)
  await noteWrites(gitDir, { from: newest, to: first })
  await enter()
  expect(git('status', '--short')).toBe('')
  rmSync(path.join(root, 'gone.html'), { recursive: true })
  writeFiles(root, { 'gone.html': 'first\n' })
  await noteWrites(gitDir, { from: newest, to: first })
  await enter()
  expect(git('status', '--short')).toBe('')
  rmSync(path.join(root, 'gone.html'), { recursive: true })
  writeFiles(root, { 'gone.html': 'mine\n' })
  await noteWrites(gitDir, { from: newest, to: first })
  await enter()
  expect(git('status', '--short').split('\n')).toEqual(['D gone.html/index.html', '?? gone.html'])
})

test('pages come back with the line ends that they had', async () => {
  const files = { '.gitattributes': '* text eol=crlf\n', 'a.html': 'second\n' }
  const { git, gitDir, first, newest, enter, root, read } = await testUpdate(files)
  await noteWrites(gitDir, { from: first, to: newest })
  writeFiles(root, { '.gitattributes': '* text eol=crlf\r\n', 'a.html': 'second\r\n' })
  await enter()
  expect([read('a.html'), git('status', '--short')]).toEqual(['first\n', ''])
})

test('whatever else the user does to such files stays', async () => {
  const files = { 'a.html': 'second, and longer\n', 'b/new.html': 'new\n', 'c.html': 'new\n', 'kept.html': 'second\n' }
  const { git, root, gitDir, first, newest, enter, read } = await testUpdate(files)
  await noteWrites(gitDir, { from: first, to: newest })
  rmSync(path.join(root, 'gone.html'))
  writeFiles(root, { 'a.html': 'second, \0\0', 'b/new.html': 'ne', 'c.html': 'mine\n', 'kept.html': 'mine\n', own: '' })
  await enter()
  expect(git('status', '--short').split('\n')).toEqual(['M kept.html', '?? c.html', '?? own'])
  expect([read('a.html'), read('gone.html'), existsSync(path.join(root, 'b'))]).toEqual(['first\n', 'first\n', false])

  // Once the branch has moved, it's the cloud's files that are finished.
  git('checkout', '--quiet', '--', '.')
  rmSync(path.join(root, 'c.html'))
  git('merge', '--quiet', '--ff-only', newest)
  await noteWrites(gitDir, { from: first, to: newest })
  writeFiles(root, { 'a.html': 'first\n', 'c.html': '', 'kept.html': 'mine\n' })
  chmodSync(path.join(root, 'kept.html'), 0o644)
  await enter()
  expect(git('status', '--short').split('\n')).toEqual(['M kept.html', '?? own'])
  // Somebody has gone on: whatever it was, it's settled.
  git('commit', '--quiet', '--all', '--message=Mine')
  await noteWrites(gitDir, { from: first, to: newest })
  writeFiles(root, { 'a.html': 'first\n' })
  await enter()
  expect(git('status', '--short').split('\n')).toEqual(['M a.html', '?? own'])
})

test('a page that the user saves while the others are put back stays', async () => {
  const files = { 'a.html': 'second\n', 'b.html': 'new\n', 'kept.html': 'second\n' }
  const { git, root, gitDir, first, newest, enter, afterGit } = await testUpdate(files)
  await noteWrites(gitDir, { from: first, to: newest })
  rmSync(path.join(root, 'gone.html'))
  writeFiles(root, { 'a.html': 'second\n', 'b.html': 'new\n', 'kept.html': 'second\n' })
  // By then all files have been looked at.
  afterGit('check-attr', 'for name in a b gone; do echo mine > $name.html; done')
  await enter()
  expect(git('status', '--short').split('\n')).toEqual(['M a.html', ' M gone.html', '?? b.html'])
})

test('a page that the user has deleted since stays deleted', async () => {
  const files = { 'a.html': 'second\n', 'b.html': 'new\n', 'c.html': 'new\n', 'kept.html': 'second\n' }
  const { git, root, gitDir, first, newest, enter } = await testUpdate(files)
  const status = async (...gone: string[]) => {
    await noteWrites(gitDir, { from: first, to: newest })
    for (const name of gone) rmSync(path.join(root, name))
    await enter()
    return git('status', '--short').split('\n')
  }
  // Git died before it came so far.
  expect(await status('kept.html')).toEqual(['D kept.html'])
  git('checkout', '--quiet', '--', '.')
  // It died when it had taken the first page away to write it anew.
  expect(await status('a.html')).toEqual([''])
  writeFiles(root, { 'b.html': 'new\n', 'c.html': 'ne' })
  expect(await status('a.html')).toEqual(['D a.html'])
  git('checkout', '--quiet', '--', '.')
  // The user has gone on with the last one that it had written.
  writeFiles(root, { 'b.html': 'new\n', 'c.html': 'new, and mine\n' })
  expect(await status('kept.html')).toEqual(['?? c.html'])
  rmSync(path.join(root, 'c.html'))
  git('config', 'checkout.workers', '4')
  expect(await status('kept.html')).toEqual([''])
  // It died when it had written them all.
  git('merge', '--quiet', '--ff-only', newest)
  expect(await status('a.html', 'b.html')).toEqual(['D a.html', ' D b.html'])
})

test('a page that the user has shortened since, or taken back to what it was, stays so', async () => {
  const film = 'film'.repeat(4_000_000)
  const files = { 'a.html': 'second\n', 'b.html': 'new\n', film, 'kept.html': 'second\n' }
  const { git, root, gitDir, first, newest, enter } = await testUpdate(files)
  const changeLater = (name: string, text: string, minutes = 5) => {
    const later = Date.now() / 1000 + 60 * minutes
    writeFiles(root, { [name]: text })
    utimesSync(path.join(root, name), later, later)
  }
  await noteWrites(gitDir, { from: first, to: newest })
  writeFiles(root, { 'a.html': 'sec' })
  changeLater('kept.html', 'fi')
  // Git itself takes as long for a large file on a slow drive, and where the computer sleeps meanwhile.
  changeLater('film', film.slice(4), 3)
  changeLater('b.html', 'new\n', 60)
  await enter()
  expect(git('status', '--short')).toBe('M kept.html')
  git('checkout', '--quiet', '--', '.')
  // It died when it had written them all.
  git('merge', '--quiet', '--ff-only', newest)
  await noteWrites(gitDir, { from: first, to: newest })
  changeLater('a.html', 'first\n')
  await enter()
  expect(git('status', '--short')).toBe('M a.html')
})

test('a merge of which Git has kept nothing begins anew, and one that it knows goes on', async () => {
  const { git, gitDir, newest, enter, read, commit } = await testUpdate({ 'a.html': 'theirs\n', 'b.html': 'b\n' })
  const mine = commit({ 'a.html': 'mine\n', 'kept.html': 'mine\n' })
  const merge = async () => {
    await noteWrites(gitDir, { from: mine, merged: newest })
    expect(() => git('merge', '--quiet', newest)).toThrow()
  }
  await merge()
  expect(read('a.html')).toContain('<<<<<<< HEAD')
  await enter()
  expect(git('status', '--short')).toMatch(/^AA|^UU a.html/m)
  git('merge', '--abort')

  await merge()
  // As a loss of power leaves it.
  writeFiles(gitDir, { MERGE_HEAD: '' })
  await enter()
  expect([read('a.html'), git('status', '--short')]).toEqual(['mine\n', ''])
  await merge()
  rmSync(path.join(gitDir, 'MERGE_HEAD'))
  await enter()
  expect([read('a.html'), git('status', '--short')]).toEqual(['mine\n', ''])
})
