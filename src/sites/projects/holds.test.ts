/*
 * Checks, pair by pair, whether a step on a project goes on, waits or is refused with a certain
 * message while another work holds that project. The table is cut into steps and rows, and each
 * row becomes one test. For each step the test registers the site again, builds a new service,
 * starts a work in it that never ends, asks for the step and compares the outcome with the letter
 * in the table. The holds are taken from that service, so the work must be started in it before
 * the step is asked for.
 */
import path from 'node:path'
import { setTimeout as delay } from 'node:timers/promises'
import { expect, test } from 'vitest'
import type { SiteWork } from '../holds.ts'
import type { LocalSiteProcessManager } from '../runtime/processes.ts'
import { LocalSitesService } from './local-sites.ts'
import { testLinkedSite } from './test-copies.ts'

/** What the table says, by its letter. */
const ANSWERS: Record<string, string> = {
  b: '站点正在操作，请完成后重新检查。',
  c: '站点或依赖状态已变化，请重新检查后再重启。',
  e: '站点正在更新编辑器，请稍候。',
  i: '站点正在更新或依赖已变化，请重新检查后同步。',
  m: '站点正在操作或等待恢复，请稍后重试。',
  n: '项目正在移除本地登记，请完成后再拉取。',
  o: '站点正在执行另一项操作，请稍后重试。',
  p: '项目依赖已变化，请先确认同步依赖，再启动站点。',
  q: '站点正在执行另一项操作，请稍后拉取。',
  r: '项目正在保存、拉取、安装依赖或更新编辑器，请等待完成后再移除。',
  s: '站点正在保存，请等待完成后重试。',
  u: '站点正在执行另一项操作，请稍后更新。',
  w: '站点正在保存云端、同步依赖或更新编辑器，请完成后重试。',
  x: '站点正在更新编辑器，请在更新弹窗中取消。',
  0: 'no such site',
}

/** What is answered to each step (from above) while a work is under way (from the left). A dot goes on, a "~" waits. */
const TABLE = `
                  start stop restart remove install sync update pull save merge upload agent judge clone
  nothing           .    .      .      .       .      .     .     .    .     .     .     .     .     .
  removal           0    .      c      ~       i      o     u     q    b     b     b     b     b     n
  save              p    .      c      r       i      o     u     w    s     s     s     b     .     w
  update            p    .      c      r       i      o     .     e    b     b     b     b     b     w
  claim             e    x      c      r       i      o     u     w    b     b     b     b     b     w
  packages          p    .      c      r       i      o     u     w    b     b     b     b     b     w
  pull              p    .      c      r       i      o     u     ~    b     b     b     b     b     ~
  panel-pull        p    .      c      r       i      o     u     ~    b     b     b     b     b     .
  start             ~    ~      c      ~       .      m     u     q    .     .     .     .     .     q
  stop              .    ~      c      .       .      m     u     q    .     .     .     .     .     q
  clone             .    .      .      r       .      .     .     .    .     .     .     .     .     ~
  pull-elsewhere    .    .      .      .       .      .     u     .    .     .     .     .     .     .
`
/**
 * The header has no cell for the work, so it gives fourteen names, while a row has fifteen cells
 * with the work first. Lines are split at blanks, so no cell may contain one.
 */
const [steps, ...rows] = TABLE.trim()
  .split('\n')
  .map((line) => line.trim().split(/\s+/))

// Taking the work off the row lines up answers[0] with steps[0]. In the row of removal, answers[2]
// is "c", the message for restart.
test.each(rows.map(([work, ...answers]) => [work!, answers] as const))(
  'who may work on a project, and what the others hear: %s',
  async (work, answers) => {
    const ask = await testHeldSite(work)
    for (const [index, step] of steps!.entries()) {
      const answer = ask(step)
      // A dot has no entry in ANSWERS, so the fallback below turns it into "goes on".
      const expected = answers[index]!
      // A step that waits can't settle here, as the work before it has no end. It counts as
      // waiting once 100 ms pass without an answer. If it answers sooner, the comparison fails and
      // shows that answer.
      if (expected === '~') expect(await Promise.race([answer, delay(100, 'waits')]), step).toBe('waits')
      else expect(await answer, step).toBe(ANSWERS[expected] ?? 'goes on')
    }
  },
)

/** A site at which the work never ends. The answer makes a step anew, as nobody has tried another one before. */
async function testHeldSite(work: string) {
  // This rows is a function and hides the table's rows of the same name.
  const { runtime, root, ownership, remoteUrl, link, home, register, rows } = await testLinkedSite()
  const site = rows()[0]!
  const { id } = site
  // Fixed answers, with no process behind them. The snapshot says stopped and unmanaged, so a
  // refusal can't come from a running server.
  const manager = {
    snapshot: () => ({ status: 'stopped', managed: false }),
    getRunId: () => undefined,
    isProbeCurrent: () => true,
    observeProbe: () => undefined,
    start: async () => ({ status: 'running', managed: true }),
    stop: async () => false,
    forget: () => undefined,
    reserveEditorUpdate: () => () => undefined,
  } as unknown as LocalSiteProcessManager
  const unreachable = () => Promise.reject(new Error('no server'))
  const none = undefined
  const file = path.join(home, 'local-sites.json')
  const account = () => 'mei'

  const hold = ({ holds }: LocalSitesService) => {
    const forever = () => new Promise<void>(() => undefined)
    if (work === 'nothing') return
    // Start and stop are held under the site's id, the works of the last branch under its root,
    // and removal and claim under both. None of these promises may be awaited, since they never
    // settle.
    if (work === 'removal') void holds.share('removal', id, () => holds.during('removal', root, forever))
    else if (work === 'claim') void holds.during('packages', root, () => holds.during('claim', id, forever))
    else if (work === 'start' || work === 'stop') void holds.during(work, id, forever)
    else if (work === 'pull-elsewhere') void holds.during('pull', '/elsewhere', forever)
    else if (work === 'clone') {
      // Account and address are the same as in the clone step below, which the table expects to
      // wait for this clone.
      const wish = JSON.stringify(['mei', 'acme', 'shop', remoteUrl])
      void holds.share('clone', wish, () => holds.during('clone', root, forever))
    } else void holds.during(work as SiteWork, root, forever)
  }

  const inside = async () => undefined
  const request = { siteSlug: path.basename(root), parentDir: path.dirname(root), name: 'shop', remoteUrl }
  /** Neither fits the project, which is only noticed once the work has begun. */
  const offer = { owner: 'mei', root }
  // Both errors are thrown after the holds have let the step in: the first as the offer has no
  // manifest digest, the second as the snapshot has no fingerprint. They therefore count as going
  // on.
  const MISFITS = ['local site setup offer no longer matches the project', '项目文件已变化，请重新检查依赖。']
  const wishes: Record<string, (service: LocalSitesService) => Promise<unknown>> = {
    start: (service) => service.start(id),
    stop: (service) => service.stop(id),
    restart: (service) => service.restart(id),
    remove: (service) => service.remove(id),
    install: (service) => service.installDependencies(service.packages.installs.add(offer as never)),
    sync: (service) => service.installDependencies(service.packages.syncs.add({ ...offer, snapshot: {} } as never)),
    update: (service) => service.servers.forUpdates().reserve(site),
    pull: (service) => service.gitPull(root),
    save: (service) => service.withGitSave(root, inside),
    merge: (service) => service.withGitIntegration(root, inside),
    upload: (service) => service.withCloudSetup(root, inside),
    agent: (service) => service.withRepositoryGitAccess(root, 'fetch', inside),
    judge: (service) => service.assertGitWorkflow(root, 'start'),
    clone: (service) => service.clone({ ...request, branch: 'main', provider: 'gitea' }),
  }
  // The site is registered again each time, because an earlier step such as remove may have
  // changed the registry.
  return async (step: string): Promise<string> => {
    register({ root, git: link })
    const service = new LocalSitesService(file, unreachable, manager, none, runtime, none, account, none, ownership)
    hold(service)
    try {
      const answer = await wishes[step]!(service)
      // Start reports an unknown site by false, not by an error. A false from another step counts
      // as going on.
      return step === 'start' && answer === false ? 'no such site' : 'goes on'
    } catch (error) {
      // Refusals are compared by their full text, so an unexpected error appears in the failed
      // test with its own message.
      const { message } = error as Error
      return MISFITS.includes(message) ? 'goes on' : message
    }
  }
}
