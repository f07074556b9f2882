import { messageOf } from '../../../common/message-of.ts'
import { SiteNeedsPullError } from '../../errors.ts'
import { countsOf, listedCommit } from '../answers.ts'
import { refuse } from '../refuse.ts'
import { LONGEST_PAUSE_MS, type LocalSiteGitRunOptions } from '../runner.ts'
import { commitId, type SiteSaveSubject } from './save-repository.ts'

/** The site's branch in the cloud, and what this copy remembers of it. */
export class CloudBranch {
  readonly trackingRef: string
  readonly #context: SiteSaveSubject
  readonly #asItGetsOn: Pick<LocalSiteGitRunOptions, 'idleTimeoutMs' | 'advanced'>

  constructor(context: SiteSaveSubject) {
    this.#asItGetsOn = { idleTimeoutMs: LONGEST_PAUSE_MS, advanced: context.advanced }
    this.trackingRef = `refs/remotes/origin/${context.branch}`
    this.#context = context
  }

  /** Without a "+" before it, `what` is never taken from a branch that was rewritten. */
  async fetch(what: string, interactive = false): Promise<void> {
    const { run, remoteUrl } = this.#context
    const fetch = ['fetch', '--progress', '--recurse-submodules=no', '--no-tags', remoteUrl, what]
    await run(fetch, { interactive, ...this.#asItGetsOn }).catch((failure) => {
      throw /\(non-fast-forward\)/.test(messageOf(failure)) ? new SiteNeedsPullError(REWRITTEN) : failure
    })
  }

  async push(commitSha: string): Promise<void> {
    const { run, remoteUrl, branch } = this.#context
    const push = ['push', '--progress', '--recurse-submodules=no', remoteUrl, `${commitSha}:refs/heads/${branch}`]
    await run(push, this.#asItGetsOn)
  }

  /** As the cloud itself says. */
  async readTip(): Promise<string> {
    const { run, remoteUrl, branch } = this.#context
    const ref = `refs/heads/${branch}`
    return listedCommit(await run(['ls-remote', '--heads', remoteUrl, ref]), ref) ?? refuse('无法确认云端分支。')
  }

  /** Whether another machine was faster since the branch was `known`. What it has brought is here then. */
  async hasNews(commitSha: string, known: string): Promise<boolean> {
    try {
      const tip = await this.readTip()
      if (tip === known) return false
      await this.fetch(`refs/heads/${this.#context.branch}:${this.trackingRef}`)
      return (await this.compare(commitSha, tip)).behind > 0
    } catch (failure) {
      if (failure instanceof SiteNeedsPullError) throw failure
      // What the push has said tells more.
      return false
    }
  }

  async readTracking(): Promise<string> {
    const { run } = this.#context
    return commitId(await run(['for-each-ref', '--format=%(objectname) %(symref)', this.trackingRef]))
  }

  /** How many commits each of them has that the other lacks. */
  async compare(here: string, cloud: string): Promise<{ ahead: number; behind: number }> {
    if (here === cloud) return { ahead: 0, behind: 0 }
    const counted = await this.#context.run(['rev-list', '--left-right', '--count', `${here}...${cloud}`])
    const { left, right } = countsOf(counted) ?? refuse('无法核对本地和云端提交关系。')
    return { ahead: left, behind: right }
  }

  /** Remembers what the cloud was proved to have, unless somebody else has changed the reference since the fetch. */
  async track(tip: string, fetched: string, assertRepository: () => Promise<unknown>): Promise<void> {
    const tracking = await this.readTracking()
    if (tracking === tip) return void (await assertRepository())
    if (tracking !== fetched) refuse('本地远端跟踪分支在保存期间已变化，请重新检查同步状态。')
    const input = `start\nupdate ${this.trackingRef} ${tip} ${fetched}\nprepare\n`
    const prepared = async () => void (await assertRepository())
    const updateRef = ['update-ref', '--no-deref', '-m', 'desktop: verified cloud save', '--stdin']
    await this.#context.run(updateRef, { refTransaction: { input, prepared } })
  }
}

const REWRITTEN =
  '云端分支的历史已被改写，与本机不再连续，因此没有保存；本机内容保持不变。请先“拉取”，与云端合并后再重新保存。'
