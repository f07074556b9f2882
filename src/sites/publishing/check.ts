import { hash } from 'node:crypto'
import type { VelquarinSiteGitClient } from 'kvr-plugin-velquarin-provider'
import { isRecord } from '../../common/records.ts'
import { SITE_GIT_CREDENTIAL_ARGS } from '../git/credentials.ts'
import { runLocalSiteGit } from '../git/runner.ts'
import type { LocalSiteGitRuntime } from '../site.ts'

/** What is to be known of a commit before visitors abroad get it. */
export interface SitePublicationCheck {
  root: string
  commitSha: string
  issues: SitePublicationIssue[]
  /** Names exactly this result. Whoever sends it back has seen the result. */
  confirmation: string
}

interface SitePublicationIssue {
  /** "domain", "email", or the feature by its name in the site's configuration. */
  id: string
  /** No site is published with an error; a warning is the user's to accept. */
  severity: 'error' | 'warning'
  title: string
  message: string
  /** Where the editor leads the user. */
  destination: 'domain' | 'email' | 'members'
}

type Workbench = Pick<VelquarinSiteGitClient, 'publishMemberConfig' | 'publishDisplayEmail'>

/** Looks at the very commit that is to be built, which this copy may not have yet. Fails only when it can't be had. */
export async function checkSitePublication(
  runtime: LocalSiteGitRuntime,
  workbench: Workbench,
  root: string,
  commitSha: string,
  remoteUrl: string,
): Promise<SitePublicationCheck> {
  await haveCommit(runtime, { root, commit: commitSha, remoteUrl })
  const config = await readSiteConfig(runtime, root, commitSha).catch(() => undefined)
  const issues = [...domainIssues(config), ...(await featureIssues(workbench, config?.features))]
  const confirmation = hash('sha256', JSON.stringify([root, commitSha, issues]))
  return { root, commitSha, issues, confirmation }
}

/** Whether the user has to see the check before the site may be published. Nobody can accept an error. */
export function publicationNeedsReview(check: SitePublicationCheck, confirmation: string | undefined): boolean {
  return confirmation !== check.confirmation || check.issues.some(({ severity }) => severity === 'error')
}

/** Adds nothing but the commit: no branch and no note of the fetch changes. */
async function haveCommit(
  runtime: LocalSiteGitRuntime,
  { root, commit, remoteUrl }: { root: string; commit: string; remoteUrl: string },
): Promise<void> {
  const git = (...args: string[]) => runLocalSiteGit(runtime, args, root, { interactive: false })
  const inRoot = ['-C', root]
  try {
    await git(...inRoot, 'cat-file', '-e', `${commit}^{commit}`)
  } catch {
    const quietly = ['--recurse-submodules=no', '--no-tags', '--no-write-fetch-head', '--refmap=']
    const fetch = ['fetch', ...quietly, '--no-auto-maintenance', '--', remoteUrl, commit]
    await git(...SITE_GIT_CREDENTIAL_ARGS, ...inRoot, ...fetch)
  }
}

async function readSiteConfig(runtime: LocalSiteGitRuntime, root: string, commit: string) {
  const show = ['-C', root, 'show', `${commit}:planning/site.config.json`]
  const text = await runLocalSiteGit(runtime, show, root, { interactive: false, requireCompleteOutput: true })
  const config: unknown = JSON.parse(text)
  return isRecord(config) ? config : undefined
}

/** What every new site has for its domain. */
const PLACEHOLDER = 'localhost'

function domainIssues(config: Record<string, unknown> | undefined): SitePublicationIssue[] {
  const domain = typeof config?.domain === 'string' ? config.domain.trim() : ''
  if (domain && domain.toLowerCase() !== PLACEHOLDER) return []
  const title = config ? '请填写网站域名' : '无法检查网站域名'
  const message = config
    ? '海外发布需要网站域名。填写域名并保存云端后，才能继续发布。'
    : '待发布版本中的站点配置缺失或无法读取。请检查 planning/site.config.json，保存云端后重新检查。'
  return [{ id: 'domain', severity: 'error', title, message, destination: 'domain' }]
}

/** What a site can offer its members, and what the organisation has to switch on for that. */
const FEATURES: { key: string; label: string; module?: string }[] = [
  { key: 'member_center', label: '会员中心' },
  { key: 'cart', label: '购物车', module: 'CART' },
  { key: 'quotation_records', label: '报价记录', module: 'REGISTRATION' },
  { key: 'personal_center', label: '个人中心', module: 'PERSONAL_CENTER' },
]

async function featureIssues(workbench: Workbench, features: unknown): Promise<SitePublicationIssue[]> {
  const enabled = FEATURES.filter(({ key }) => isRecord(features) && features[key] === true)
  if (!enabled.length) return []
  const sendsMail = enabled.some(({ key }) => key === 'member_center')
  const [members, email] = await Promise.all([
    workbench.publishMemberConfig().catch(() => undefined),
    sendsMail ? workbench.publishDisplayEmail().catch(() => undefined) : 'ready',
  ])
  const missing = enabled.filter(({ module }) => !members?.enabled || (module && !members.modules.includes(module)))
  return [
    ...(email === 'ready' ? [] : [emailIssue(email)]),
    ...missing.map(({ key, label, module }): SitePublicationIssue => {
      const title = members ? `${label}尚未在工作台开启` : `暂时无法检查${label}配置`
      const wanted = module ? `网站会员中心及${label}` : '网站会员中心'
      const message = `网站已启用${label}。请到“订阅/会员 → 功能配置 → 会员中心配置”开启${wanted}，避免发布后功能无法使用。`
      return { id: key, severity: 'warning', title, message, destination: 'members' }
    }),
  ]
}

function emailIssue(state: string | undefined): SitePublicationIssue {
  const found = state === 'missing' ? '尚未设置官网展示邮箱' : '官网展示邮箱连接异常'
  const title = state === undefined ? '暂时无法检查官网展示邮箱' : found
  const message = '会员注册等邮件可能无法发送。请到“邮件管理 → 邮箱设置”配置官网展示邮箱，并确认连接正常。'
  return { id: 'email', severity: 'warning', title, message, destination: 'email' }
}
