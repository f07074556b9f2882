import { expect, test } from 'vitest'
import { risksAmong } from './harmless-settings.ts'

const settingsOf = (lines: string[]) =>
  lines.map((line) => {
    const [key = '', value = ''] = line.split(/ = (.*)/s)
    return { key, value }
  })

test('what Git and its common companions write into a repository is no question', () => {
  const written = [
    'core.repositoryformatversion = 1',
    'core.ignorecase = true',
    'core.fsmonitor = true',
    'extensions.objectformat = sha256',
    'remote.origin.url = git@github.com:acme/tea.git',
    'remote.origin.pushurl = https://mei@code.test/tea.git',
    'remote.origin.fetch = +refs/heads/*:refs/remotes/origin/*',
    'remote.origin.gh-resolved = base',
    'remote.origin.glab-resolved = base',
    'remote.origin.puttykeyfile = C:/keys/mei.ppk',
    'tgit.icase = true',
    'branch.v1.2.remote = origin',
    'branch.fix.remote = https://github.com/li/tea.git',
    'branch.main.merge = refs/heads/main',
    'branch.main.vscode-merge-base = origin/main',
    'credential.helper = osxkeychain',
    'credential.helper = cache --timeout=3600',
    'filter.lfs.clean = git-lfs clean -- %f',
    'filter.lfs.process = git-lfs filter-process',
    'lfs.https://code.test/tea.git/info/lfs.access = basic',
    'filter.git-crypt.smudge = "git-crypt" smudge',
    'diff.git-crypt.textconv = "git-crypt" diff',
    'merge.ours.driver = true',
    'submodule.theme.url = ../theme.git',
    'gui.geometry = 1061x563+52+52 233 255',
    'alias.st = status',
    'user.email = mei@example.test',
  ]
  expect(risksAmong(settingsOf(written))).toEqual([])
})

test('nearly the same is one', () => {
  const risky = [
    'core.fsmonitor = .git/watch',
    'core.protectntfs = false',
    'remote.origin.url = ../tea.git',
    'remote.origin.url = /proc/self/cwd/tea.git',
    'remote.origin.url = E:/tea.git',
    'remote.origin.url = ext::sh -c own',
    'remote.origin.url = //server/share/tea.git',
    'branch.main.remote = near',
    'branch.main.mergeoptions = --file=/home/mei/key',
    'credential.helper = !own',
    'filter.lfs.clean = git-lfs clean -- %f; own',
    'filter.lfs.clean = git-lfs migrate import --everything',
    'filter.git-crypt.smudge = ./git-crypt smudge',
    'submodule.theme.update = !own',
    'alias.lfs = !own',
    'alias.remote-own = !own',
    'gc.recentobjectshook = own',
    'http.proxy = http://own.test',
    'new.setting = 1',
  ]
  const settings = settingsOf(risky)
  expect(risksAmong(settings)).toEqual(settings)
})
