/** What a person can have repaired by an agent when it fails, as it is called on the screen. */
export const SITE_REPAIR_OPERATIONS = {
  status: '检查仓库状态',
  pull: '拉取代码',
  save: '保存云端',
  'cloud-setup': '首次保存云端',
  publish: '发布',
  build: '构建',
  start: '启动项目',
  stop: '停止项目',
  dependencies: '安装或同步依赖',
  'editor-update': '更新编辑器',
  preview: '预览页面',
  files: '读取项目文件',
  component: '加载组件',
  annotation: '发送批注',
  'publish-config': '检查发布配置',
  create: '创建项目',
} as const

export type SiteRepairOperation = keyof typeof SITE_REPAIR_OPERATIONS

/** What went wrong, for the agent that repairs it. */
export interface SiteRepairContext {
  operation: SiteRepairOperation
  /** As the person saw it. */
  message: string
  /** The end of what the failed program wrote. */
  log?: string
}

export const SITE_REPAIR_MAX_REQUEST_BYTES = 128 * 1024
const MAX_MESSAGE_LENGTH = 4000
const MAX_LOG_LENGTH = 12_000

export function isSiteRepairContext(value: unknown): value is SiteRepairContext {
  if (typeof value !== 'object' || value === null) return false
  const { operation, message, log, ...others } = value as Record<string, unknown>
  return (
    typeof operation === 'string' &&
    Object.hasOwn(SITE_REPAIR_OPERATIONS, operation) &&
    typeof message === 'string' &&
    message.trim() !== '' &&
    (log === undefined || typeof log === 'string') &&
    Object.keys(others).length === 0
  )
}

/** The facts alone, without secrets and not too long: a model will read them. */
export function normalizeSiteRepairContext({ operation, message, log }: SiteRepairContext): SiteRepairContext {
  const facts = { operation, message: withoutSecrets(message).trim().slice(0, MAX_MESSAGE_LENGTH) }
  return log?.trim() ? { ...facts, log: withoutSecrets(log).trim().slice(-MAX_LOG_LENGTH) } : facts
}

/** What only a person can do about a failure. The first that fits counts. */
const USER_ACTIONS: [RegExp, string][] = [
  [
    /接受邀请|确认邀请|加入仓库|invitation/i,
    '请用要加入仓库的账号登录代码平台，接受仓库邀请，再回到客户端重新检测成员。',
  ],
  [/云服务器|积分不足|余额不足|续费/, '请由企业管理员在客户端的云服务器面板购买或续费，再重试。'],
  [/请先登录|账号或企业已切换|其他账号或企业|所属企业/, '请在客户端登录此站点所属的账号，并切换到所属企业，再重试。'],
  [
    /authentication failed|could not read username|\b401\b|授权已失效|身份验证|登录失败/i,
    '请重试原操作，并在授权窗口中登录已加入此仓库的代码平台账号。',
  ],
  [
    /permission denied|access denied|\b403\b|没有权限|无权|权限不足/i,
    '请联系仓库或企业的管理员，为当前账号开通所需权限，再重试。',
  ],
]

export function siteRepairUserAction(message: string): string | undefined {
  return USER_ACTIONS.find(([failure]) => failure.test(message))?.[1]
}

const SECRET_NAME =
  '(?:api[_-]?key|private[_-]?key|token|secret|passw(?:or)?d|credential|signature|session[_-]?id|cookie)'
const SECRETS: [RegExp, string][] = [
  [/-----BEGIN [A-Z ]*PRIVATE KEY-----[\s\S]*?(?:-----END [A-Z ]*PRIVATE KEY-----|$)/g, '****'],
  [/(:\/\/)[^\s/@"'<>]+@/g, '$1****@'],
  [/\b((?:proxy-)?authorization|(?:set-)?cookie)(["']?\s*[:=]\s*)[^\r\n]+/gi, '$1$2****'],
  [/\b(bearer|basic)\s+[\w.~+/=-]+/gi, '$1 ****'],
  [new RegExp(String.raw`(${SECRET_NAME}\\*["']?\s*[:=]\s*)(?:(\\*["']).*?(?:\2|$)|[^\s,;&"']+)`, 'gim'), '$1****'],
  // Files of ours are called after the maker too, as keys are, but in nothing but words.
  [/\b(?!vlq-[a-z-]+(?![\w-]))(?:sk|vlq|gh[opsur]|github_pat|glpat|xox[a-z])[-_][\w-]{8,}/g, '****'],
  [/\beyJ[\w-]+\.[\w-]+\.[\w-]*/g, '****'],
  // A commit is still known by these.
  [/\b([A-Za-z0-9]{7})[A-Za-z0-9]{25,}\b/g, '$1****'],
]

function withoutSecrets(text: string): string {
  return SECRETS.reduce((masked, [secret, mask]) => masked.replace(secret, mask), text)
}
