/*
 * Checks that an operation which depends on the signed-in person ends with one fixed sentence when
 * the account changes while Git is running. Each entry of the table starts one operation on a
 * linked test site; a replaced `spawn` counts the commands and can swap one of them for a process
 * that hangs. Two undisturbed runs give the number of commands, and further runs change the
 * account at the first, the middle and the last.
 */
import path from 'node:path'
import { expect, test } from 'vitest'
import { MEI, testLinkedSite } from '../test-copies.ts'

type Site = Awaited<ReturnType<typeof testLinkedSite>>

/** What asks Git for the person who is signed in. */
const OPERATIONS: Record<string, (site: Site) => Promise<unknown>> = {
  'a look at the cloud': ({ service, root }) => service.gitStatus(root, { refresh: true }),
  'a plan to merge': ({ service, root }) => service.integrationSnapshot(root, true),
  'a pull': ({ service, root }) => service.gitPull(root),
  'a save': ({ service, root }) =>
    service.withGitSaveContext(root, ({ run }) => run(['fetch']), new AbortController().signal),
  'a publication': ({ service, root }) => service.assertGitWorkflow(root, 'publish'),
  'an agent’s pull': ({ service, root }) => service.withRepositoryGitAccess(root, 'pull', async () => undefined),
  'a link': ({ service, root }) => service.linkCloudSite(root, 'shop'),
  'a search for older links': ({ service, root, register, link: { owner, ...older } }) => {
    register({ root, git: older })
    return service.autoLinkLegacySites()
  },
  'a second clone': ({ service, root, remoteUrl }) => {
    const folder = { siteSlug: path.basename(root), parentDir: path.dirname(root) }
    return service.clone({ ...folder, name: 'shop', remoteUrl, branch: 'main', provider: 'gitea' })
  },
}

/** In the place of Git, until it is ended. */
const HANGING = [process.execPath, '-e', 'setInterval(() => {}, 1000)']

test.each(Object.entries(OPERATIONS))(
  'whoever signs in as somebody else hears that, whichever Git was at work: %s',
  async (_name, operate) => {
    const site = await testLinkedSite()
    const { runtime, account, register, root, link } = site
    const { subprocess } = runtime
    let commands = 0
    /** The account changes while the command of this number hangs. */
    const outcomeOf = async (change?: number) => {
      // An earlier run may have changed the account, so the link and the person are put back
      // before the count starts at zero.
      register({ root, git: link })
      account.current = { ...MEI }
      commands = 0
      runtime.subprocess = {
        spawn(spec) {
          commands += 1
          if (commands !== change) return subprocess.spawn(spec)
          account.current = { ...MEI, accountId: 'li' }
          // This process doesn't end by itself, so the operation can settle only if the change of
          // account is noticed meanwhile.
          return subprocess.spawn({ ...spec, argv: HANGING })
        },
      }
      return await operate(site).then(
        () => 'done',
        ({ message }) => message,
      )
    }
    // The first time, the settings of the repository are looked at, too.
    for (const _time of [1, 2]) expect(await outcomeOf()).toBe('done')
    // The list is built from the count of the second run, before `outcomeOf` resets it: with 5
    // commands, the change comes at 1, 3 and 5.
    for (const change of [1, Math.ceil(commands / 2), commands]) {
      expect(await outcomeOf(change), `at command ${change}`).toBe('账号或企业已切换，请重新打开站点后重试。')
    }
  },
)
