import { spawnSync } from 'node:child_process'
import {
  cpSync,
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  symlinkSync,
  utimesSync,
  writeFileSync,
} from 'node:fs'
import path from 'node:path'
import { expect, test } from 'vitest'
import { testFolder, writeFiles } from '../../../common/test-folder.ts'
import { LocalSiteGitAuthenticationError, UntrustedRepositoryError } from '../../errors.ts'
import type { LocalSiteGitRuntime } from '../../site.ts'
import { folderIdentity } from '../folder-identity.ts'
import { gitIn, lendLogin, testCloudSite, testCopy, testGitRuntime, testSave } from '../test-git.ts'
import { assertUploadedLocalSite, inspectCloudSetupGit, uploadLocalSite } from './first-upload.ts'
import { saveSiteGit } from './save.ts'
import type { LocalSiteUploadInput, SiteUploadReceipt } from './upload-runner.ts'

const PROJECT = { 'index.html': 'mine\n', 'README.md': 'mine\n', '.env': 'secret\n', 'node_modules/x': 'x\n' }

/** A project that was only here, and a repository for it, with these files or empty. */
async function testUpload(files: Record<string, string>, cloudFiles?: Record<string, string>) {
  const runtime = await testGitRuntime()
  const remoteUrl = path.join(testFolder(), 'site.git')
  gitIn('.')('init', '--quiet', '--bare', '--initial-branch=main', remoteUrl)
  if (cloudFiles) {
    const other = path.join(testFolder(), 'other')
    gitIn('.')('clone', '--quiet', remoteUrl, other)
    testCopy(other).commit(cloudFiles)
    gitIn(other)('push', '--quiet', 'origin', 'main')
  }
  const root = testFolder(files)
  return { root, remoteUrl, git: gitIn(root), cloud: gitIn(remoteUrl), ...(await uploadInto(runtime, root, remoteUrl)) }
}

/** Each attempt only knows what the last one has put on the disk. */
async function uploadInto(runtime: LocalSiteGitRuntime, root: string, remoteUrl: string, branch = 'main') {
  let kept = '{}'
  const inputWith = async (changes: Partial<LocalSiteUploadInput>): Promise<LocalSiteUploadInput> => {
    const receipt: SiteUploadReceipt = JSON.parse(kept)
    return {
      root,
      remoteUrl,
      branch,
      runtime,
      receipt,
      rootIdentity: await folderIdentity(root),
      persist: async () => {
        kept = JSON.stringify(receipt)
      },
      progress: () => undefined,
      signal: new AbortController().signal,
      ...changes,
    }
  }
  return {
    runtime,
    upload: async (changes = {}) => await uploadLocalSite(await inputWith(changes)),
    confirm: async () => await assertUploadedLocalSite(await inputWith({})),
    receipt: (): SiteUploadReceipt => JSON.parse(kept),
  }
}

function testCopyWithHistory(): string {
  const { root, commit } = testCopy(testFolder())
  gitIn(root)('init', '--quiet')
  commit({ page: '1' })
  commit({ page: '2' })
  return root
}

const filesIn = (git: ReturnType<typeof gitIn>, commit: string) =>
  git('ls-tree', '-r', '-z', '--name-only', commit).split('\0').filter(Boolean)

test('a project without a repository gets one, with what the cloud has beside it and without what is private', async () => {
  const marker = '.vlq-dependency-sync.json'
  const cloudFiles = { 'README.md': 'theirs\n', 'docs/LICENSE': 'theirs\n' }
  const { root, git, cloud, runtime, upload, confirm } = await testUpload({ ...PROJECT, [marker]: '{}' }, cloudFiles)
  await expect(confirm()).rejects.toThrow('首次上传尚未确认')
  const before = cloud('rev-parse', 'main')
  const commit = await upload()
  await confirm()
  expect(cloud('log', '--format=%H %P %s %an', 'main').split('\n')[0]).toBe(
    `${commit} ${before} 首次保存云端 Velquarin Desktop`,
  )
  expect(filesIn(cloud, commit)).toEqual(['.gitignore', 'README.md', 'docs/LICENSE', 'index.html'])
  expect(cloud('show', 'main:README.md')).toBe('mine')
  expect(readFileSync(path.join(root, 'docs/LICENSE'), 'utf8')).toBe('theirs\n')
  expect(git('status', '--short')).toBe('')

  expect(await upload()).toBe(commit)
  const exclude = readFileSync(path.join(root, '.git/info/exclude'), 'utf8')
  expect(exclude.match(/# Velquarin cloud upload/g)).toHaveLength(1)
  // Nor does a later save take the marker along.
  writeFiles(root, { new: 'new\n' })
  const { context } = testSave(runtime, { root }, git('remote', 'get-url', 'origin'))
  await saveSiteGit(context)
  expect(git('diff', '--name-only', commit, 'HEAD')).toBe('new')

  git('remote', 'rename', 'origin', 'other')
  await expect(upload()).rejects.toThrow('仓库地址已变化')
  await expect(confirm()).rejects.toThrow('仓库关联或提交已变化')
})

test('a project with a repository keeps its history, its branches and its removals', async () => {
  const cloudFiles = { 'README.md': 'theirs\n', page: 'theirs\n', 'index.html/x': 'theirs\n', gone: 'theirs\n' }
  const site = await testUpload({ '.gitignore': 'own\n' }, cloudFiles)
  const { root, git, cloud, upload, confirm, receipt } = site
  git('init', '--quiet', '--initial-branch=work')
  const base = testCopy(root).commit({ 'index.html': 'first\n', 'page/one': 'mine\n', gone: 'mine\n' })
  for (const key of ['core.autocrlf', 'core.safecrlf']) git('config', key, 'true')
  for (const key of ['i18n.commitEncoding', 'i18n.logOutputEncoding']) git('config', key, 'GB18030')
  rmSync(path.join(root, 'gone'))
  writeFiles(root, { 'index.html': 'mine\n', own: 'ignored\n' })
  const hooks = path.join(root, '.git/vlq-cloud-empty-hooks')
  mkdirSync(hooks)
  writeFileSync(path.join(hooks, 'reference-transaction'), '#!/bin/sh\ntouch ran\n', { mode: 0o700 })
  const before = cloud('rev-parse', 'main')
  const commit = await upload()
  await confirm()
  expect(cloud('log', '-1', '--format=%H %P %s')).toBe(`${commit} ${base} ${before} 首次保存云端`)
  expect(filesIn(cloud, commit)).toEqual(['.gitignore', 'README.md', 'index.html', 'page/one'])
  expect(receipt()).toMatchObject({ adoptedGit: true, baseSha: base, bootstrapFiles: ['README.md'] })
  expect(existsSync(path.join(root, 'README.md'))).toBe(true)
  expect([git('status', '--short'), git('rev-parse', 'work')]).toEqual(['', base])
  expect(readFileSync(path.join(root, '.gitignore'), 'utf8')).toBe('own\n')
})

test('what people have added to messages is in no commit that leaves, whatever an agent has committed', async () => {
  const { root, git, cloud, upload } = await testUpload({}, { 'README.md': 'theirs\n' })
  git('init', '--quiet', '--initial-branch=main')
  const { commit } = testCopy(root)
  const added = '.velquarin/attachments/1/prices.csv'
  commit({ [added]: 'mine\n', 'index.html': 'first\n' })
  git('rm', '--quiet', '--cached', added)
  git('commit', '--quiet', '--message=Größer\n\nMehr dazu')
  const messages = git('log', '--format=%B')
  await upload()
  expect(cloud('rev-list', '--objects', 'main')).not.toContain('.velquarin')
  expect(cloud('log', '--format=%B', 'main^1')).toBe(messages)
  expect(cloud('show', 'main:index.html')).toBe('first')
  expect([git('status', '--short'), existsSync(path.join(root, added))]).toEqual(['', true])
})

test('where letter case doesn’t matter, a file of the cloud is the one that is here', async () => {
  const { root, git, cloud, upload } = await testUpload({}, { 'README.md': 'theirs\n', 'Docs/new': 'theirs\n' })
  git('init', '--quiet')
  git('config', 'core.ignorecase', 'true')
  testCopy(root).commit({ 'readme.md': 'mine\n', 'docs/new': 'mine\n' })
  expect(filesIn(cloud, await upload())).toEqual(['.gitignore', 'docs/new', 'readme.md'])
})

test('a repository that leads elsewhere, or that would lose files, is not taken', async () => {
  const { root, git, cloud, runtime, upload } = await testUpload(PROJECT)
  const inspect = () => inspectCloudSetupGit(root, runtime)
  const shallow = path.join(testFolder(), 'shallow')
  gitIn('.')('clone', '--quiet', '--depth=1', `file://${testCopyWithHistory()}`, shallow)
  await expect(inspectCloudSetupGit(shallow, runtime)).rejects.toThrow('git fetch --unshallow')
  expect(await inspect()).toBeUndefined()
  writeFileSync(path.join(root, '.git'), 'gitdir: elsewhere\n')
  await expect(upload()).rejects.toThrow('项目或 Git 目录已变化')
  rmSync(path.join(root, '.git'))
  git('init', '--quiet', '--initial-branch=main')
  git('remote', 'add', 'origin', 'https://elsewhere.test/')
  await expect(inspect()).rejects.toThrow('项目已有 Git 远端地址')
  git('remote', 'remove', 'origin')
  git('config', 'http.sslVerify', 'false')
  await expect(inspect()).rejects.toBeInstanceOf(UntrustedRepositoryError)
  git('config', '--unset', 'http.sslVerify')
  expect(await inspect()).toBe(await folderIdentity(path.join(root, '.git')))

  writeFiles(root, { '.git/MERGE_HEAD': '' })
  await expect(upload()).rejects.toThrow('未完成的合并或变基')
  rmSync(path.join(root, '.git/MERGE_HEAD'))

  const theme = path.join(root, 'vendor/theme')
  gitIn('.')('init', '--quiet', theme)
  testCopy(theme).commit({ 'style.css': 'a {}\n' })
  await expect(upload()).rejects.toThrow('子模块存在改动')
  expect(cloud('for-each-ref')).toBe('')
  rmSync(path.join(theme, '.git'), { recursive: true })
  expect(filesIn(cloud, await upload())).toContain('vendor/theme/style.css')
  renameSync(path.join(root, '.git'), path.join(root, 'moved'))
  cpSync(path.join(root, 'moved'), path.join(root, '.git'), { recursive: true })
  await expect(upload()).rejects.toThrow('Git 目录已被替换')
})

test.skipIf(spawnSync('git', ['lfs', 'version']).status)('what LFS keeps for a repository comes along', async () => {
  const { root, git, remoteUrl, upload } = await testUpload({ '.gitattributes': '*.jpg filter=lfs\n' })
  git('init', '--quiet')
  git('lfs', 'install', '--local')
  testCopy(root).commit({ 'photo.jpg': 'first' })
  rmSync(path.join(root, '.git/lfs/objects'), { recursive: true })
  writeFiles(root, { 'photo.jpg': 'second' })
  // Git doesn't look again at what has not changed for long.
  utimesSync(path.join(root, 'photo.jpg'), 1, 1)
  testCopy(root).commit()
  await upload()
  const kept = readdirSync(path.join(remoteUrl, 'lfs/objects'), { recursive: true })
  expect(kept).toContain(
    git('show', 'main:photo.jpg').replace(/.*sha256:((..)(..)\w+).*/s, path.join('$2', '$3', '$1')),
  )
})

test('an upload whose arrival nobody heard leaves nothing to save', async () => {
  const { git, upload } = await testUpload(PROJECT, { 'README.md': 'theirs\n' })
  const commit = await upload()
  git('update-ref', 'refs/remotes/origin/main', `${commit}~`)
  expect(await upload()).toBe(commit)
  expect(git('rev-parse', 'origin/main')).toBe(commit)
})

test.each([false, true])('a file that the code platform refuses can be removed: %s', async (hasHistory) => {
  const { root, remoteUrl, git, cloud, upload } = await testUpload({ ...PROJECT, 'film.mp4': 'film' }, { LICENSE: '' })
  const hook = '#!/bin/sh\nread old new ref; git ls-tree $new | grep film | cut -f 2 | grep .. && exit 1; exit 0\n'
  writeFileSync(path.join(remoteUrl, 'hooks/pre-receive'), hook, { mode: 0o700 })
  if (hasHistory) {
    git('init', '--quiet')
    git('add', 'index.html')
    git('commit', '--quiet', '--message=First')
  }
  await expect(upload()).rejects.toThrow('代码平台没有接受本次上传：film.mp4。')
  const refused = git('for-each-ref', '--format=%(objectname)', 'refs/vlq-refused')
  rmSync(path.join(root, 'film.mp4'))
  const commit = await upload()
  expect(commit).not.toBe(refused)
  expect(filesIn(cloud, 'main')).toEqual(['.gitignore', 'LICENSE', 'README.md', 'index.html'])
  expect(git('status', '--short')).toBe('')
  expect(git('log', '--format=%s').split('\n').includes('First')).toBe(hasHistory)
})

test('what is removed between two attempts never reaches the cloud', async () => {
  const { root, cloud, upload } = await testUpload({ ...PROJECT, 'secret.txt': 'secret\n' })
  const theme = path.join(root, 'theme')
  gitIn('.')('init', '--quiet', theme)
  testCopy(theme).commit({ 'style.css': 'a {}\n' })
  await expect(upload()).rejects.toThrow('子模块存在改动')
  for (const name of ['secret.txt', 'theme']) rmSync(path.join(root, name), { recursive: true })
  expect(filesIn(cloud, await upload())).toEqual(['.gitignore', 'README.md', 'index.html'])
  expect(existsSync(path.join(root, 'secret.txt'))).toBe(false)
})

test.each([false, true])(
  'a cloud branch that went on in the middle of an upload is taken in: %s',
  async (isAdopted) => {
    const { root, git, cloud, remoteUrl, upload, confirm } = await testUpload(
      { 'index.html': 'mine\n', 'notes.md': 'mine\n' },
      { 'README.md': 'theirs\n', 'own.md': 'theirs\n' },
    )
    if (isAdopted) {
      git('init', '--quiet', '--initial-branch=main')
      testCopy(root).commit({ 'index.html': 'mine\n' })
    }
    let isOver = false
    const progress = (text: string) => {
      if (text !== '正在上传项目代码…' || isOver) return
      isOver = true
      writeFiles(root, { 'own.md': 'mine\n' })
      const other = path.join(testFolder(), 'other')
      gitIn('.')('clone', '--quiet', remoteUrl, other)
      testCopy(other).commit({ 'README.md': 'newer\n', 'own.md': 'newer\n', 'notes.md': 'newer\n' })
      gitIn(other)('push', '--quiet')
    }
    const commit = await upload({ progress })
    await confirm()
    expect(cloud('rev-parse', 'main')).toBe(commit)
    const contents = filesIn(cloud, commit).map((file) => [file, cloud('show', `main:${file}`)])
    expect(Object.fromEntries(contents)).toMatchObject({
      'index.html': 'mine',
      'notes.md': 'mine',
      'own.md': 'mine',
      'README.md': 'newer',
    })
    expect(readFileSync(path.join(root, 'README.md'), 'utf8')).toBe('newer\n')
    expect([git('status', '--short'), await upload()]).toEqual(['', commit])
  },
)

test('nothing of the cloud is written behind a link', async () => {
  const { root, upload } = await testUpload({ '.gitignore': 'dist\n' }, { 'dist/page': 'theirs\n' })
  const elsewhere = testFolder()
  symlinkSync(elsewhere, path.join(root, 'dist'))
  await upload()
  expect(readdirSync(elsewhere)).toEqual([])
})

test.each(['a new repository', 'one that was there'])(
  'after a commit in between the user may go on from it: %s',
  async (kind) => {
    const { root, git, cloud, upload } = await testUpload(PROJECT, { 'theirs.html': 'theirs\n' })
    if (kind !== 'a new repository') {
      git('init', '--quiet', '--initial-branch=work')
      testCopy(root).commit()
    }
    // Nothing gets there.
    const progress = (text: string) => {
      if (text === '正在上传项目代码…') throw new Error('no network')
    }
    await expect(upload({ progress })).rejects.toThrow('no network')
    const own = testCopy(root).commit({ 'index.html': 'newer\n' })
    const foreign = { message: '本地提交已变化，请核对首次保存的提交。', commitSha: own }
    await expect(upload()).rejects.toMatchObject(foreign)
    await expect(upload({ acceptedCommit: 'a'.repeat(40) })).rejects.toMatchObject(foreign)
    const commit = await upload({ acceptedCommit: own })
    expect(cloud('show', 'main:index.html')).toBe('newer')
    expect(cloud('show', 'main:theirs.html')).toBe('theirs')
    expect(git('merge-base', own, commit)).toBe(own)
    expect(git('status', '--short')).toBe('')
  },
)

test('over https an upload stops with the sign-in, and goes on with the commit that it had made', async () => {
  const runtime = await testGitRuntime()
  const { site, login, join, signOut, signInAgain } = await testCloudSite()
  await join()
  lendLogin(runtime, login)
  const root = testFolder(PROJECT)
  const { upload, receipt } = await uploadInto(runtime, root, site.repoUrl, site.branch)
  const progress = (text: string) => text === '正在上传项目代码…' && signOut()
  await expect(upload({ progress })).rejects.toBeInstanceOf(LocalSiteGitAuthenticationError)
  const { commitSha } = receipt()
  lendLogin(runtime, await signInAgain())
  await expect(upload({ signal: AbortSignal.abort(new Error('switched')) })).rejects.toThrow('switched')
  expect(await upload()).toBe(commitSha)
  expect(gitIn(root)('log', '--format=%s')).toBe('首次保存云端\nInitial commit')
  expect(filesIn(gitIn(root), `origin/${site.branch}`)).toEqual(['.gitignore', 'README.md', 'index.html'])
})
