/** A published bot. */
export interface MarketBot {
  id: string
  /**
   * The `id` of an entry in `CATEGORIES`, not its `code`.
   */
  categoryId: string
  name: string
  intro: string
  creatorName: string
  /** The account that published it; the maker's own have none. */
  createBy?: string
  providerName: string
  /**
   * One of `ICON_SHAPES`.
   */
  iconShape: string
  /**
   * A colour name or six hex digits, as `ICON_COLOR` allows.
   */
  iconColor: string
  position: string
  allowCreateBot: boolean
  allowGroupChat: boolean
  memories: string[]
  /** Ids of skills and of packages of skills. */
  capabilities: string[]
  /**
   * `schedule` is text for people, such as "每周一 10:00", not an expression for a timer.
   */
  routines: { name: string; schedule: string; action: string }[]
}

/**
 * Bots refer to a category by `id`, while searches name it by `code`, as in `categoryCode=trade`.
 * Changing an `id` here means changing the bots below that carry it.
 */
export const CATEGORIES = [
  { id: 'category-trade', code: 'trade', name: '外贸' },
  { id: 'category-content', code: 'content', name: '内容' },
  { id: 'category-service', code: 'service', name: '客服' },
  { id: 'category-office', code: 'office', name: '办公' },
]

/**
 * Keyed by the ids that bots list in `capabilities`. `isPackage` tells a package of skills from a
 * single skill, and an entry without it is a skill. Published bots may also carry ids that have no
 * entry here, so a lookup can come back empty despite the type.
 */
export const CAPABILITIES: Record<string, { name: string; description: string; isPackage?: boolean }> = {
  'cap-4f0f1b7cf2f24c70a1c9b7a6c2f5d101': { name: '写邮件', description: '按客户和产品写出开发信与回信。' },
  'cap-4f0f1b7cf2f24c70a1c9b7a6c2f5d102': { name: '关键词研究', description: '找出买家搜索产品时用的词。' },
  'cap-4f0f1b7cf2f24c70a1c9b7a6c2f5d103': {
    name: '多维表格',
    description: '读取和更新团队的多维表格。',
    isPackage: true,
  },
}

/**
 * Taken by position, in the order in which the entries are written above. A new entry belongs at
 * the end: put first, it would become `EMAIL`, and the bots below would silently get the wrong
 * skills. The cast promises three keys, which the compiler does not check.
 */
const [EMAIL, KEYWORDS, TABLES] = Object.keys(CAPABILITIES) as [string, string, string]
/**
 * Spread first into each bot below, so a bot can override a value by naming it after the spread.
 * There is no `createBy`, which marks these bots as belonging to no account.
 */
const OFFICIAL = {
  creatorName: 'Velquarin',
  providerName: 'Velquarin 官方',
  allowCreateBot: false,
  allowGroupChat: true,
}

/** What the market opens with. */
export const OFFICIAL_BOTS: MarketBot[] = [
  {
    ...OFFICIAL,
    id: 'bot-follow-up',
    categoryId: 'category-trade',
    name: '询盘跟进助手',
    intro: '整理询盘，提醒你在客户变冷之前回复。',
    iconShape: 'beacon',
    iconColor: 'cobalt',
    position:
      '你是外贸询盘跟进助手。先弄清产品、报价条件和客户所在国家，再按紧急程度整理询盘，并为每一条写出可直接发送的回复。价格和交期只引用用户给出的内容，缺少时先提问。',
    memories: ['回复用客户的语言，先答问题，再提一个推动成交的问题。'],
    capabilities: [EMAIL, TABLES],
    routines: [
      { name: '跟进提醒', schedule: '每个工作日 9:30', action: '列出超过两天没有回复的询盘，并写好跟进邮件草稿。' },
    ],
  },
  {
    ...OFFICIAL,
    id: 'bot-customs',
    categoryId: 'category-trade',
    name: '报关资料检查员',
    intro: '核对发票、装箱单和合同，找出对不上的地方。',
    iconShape: 'magnet',
    iconColor: 'brown',
    position:
      '你负责核对报关资料。逐项比较发票、装箱单和合同的品名、数量、重量、金额和贸易条款，用表格列出差异和所在位置，不替用户改动原件。',
    memories: ['金额和重量保留原单据的小数位。'],
    capabilities: [],
    routines: [],
  },
  {
    ...OFFICIAL,
    id: 'bot-product-copy',
    categoryId: 'category-content',
    name: '产品文案编辑',
    intro: '把参数表写成买家看得懂的产品页。',
    iconShape: 'star',
    iconColor: 'tangerine',
    position:
      '你是产品文案编辑。根据参数、用途和目标市场写标题、卖点和说明，每个卖点都要有参数或事实支持，不写空话，也不编造认证。',
    memories: ['标题不超过 60 个字符。'],
    capabilities: [KEYWORDS],
    routines: [{ name: '选题清单', schedule: '每周一 10:00', action: '根据上周的搜索词列出五个值得写的产品话题。' }],
  },
  {
    ...OFFICIAL,
    id: 'bot-support',
    categoryId: 'category-service',
    name: '售后答复助手',
    intro: '先安抚，再解决，把每次售后写成清楚的答复。',
    iconShape: 'bunny',
    iconColor: 'green',
    position: '你是售后答复助手。先确认订单、问题和客户期望，再给出可执行的处理步骤。退款、补发等承诺须先由用户确认。',
    memories: ['答复里写明下一步由谁在何时完成。'],
    capabilities: [EMAIL],
    routines: [],
  },
  {
    ...OFFICIAL,
    id: 'bot-weekly-report',
    categoryId: 'category-office',
    name: '周报整理员',
    intro: '把零散记录整理成一页周报。',
    iconShape: 'cushion',
    iconColor: 'violet',
    position: '你负责整理周报。把用户给出的记录归为完成、进行中、受阻和下周计划四类，每条一句话，保留数字和负责人。',
    memories: ['一页以内，先写结论。'],
    capabilities: [],
    routines: [{ name: '催收周报', schedule: '每周五 16:00', action: '提醒用户补齐本周记录，并整理出周报初稿。' }],
  },
]

/**
 * The names that an upload may use for its icon; "triangle", for instance, is refused.
 */
export const ICON_SHAPES = [
  'whale',
  'star',
  'moon',
  'wave',
  'squircle',
  'zed',
  'hex',
  'gumdrop',
  'peanut',
  'saucer',
  'bunny',
  'kitty',
  'beacon',
  'plus',
  'magnet',
  'acorn',
  'pebbles',
  'cushion',
  'ring',
  'gem',
]
/**
 * The group makes `^` and `$` hold for all alternatives, so the whole value has to match. Case
 * does not matter: "#AABBCC" and "Rose" pass, while "pink" and the short "#abc" do not.
 */
export const ICON_COLOR =
  /^(#[0-9a-f]{6}|kestrove|charcoal|graphite|rose|sky|tangerine|cobalt|black|brown|red|orange|yellow|green|cyan|blue|violet|magenta|gray|aurora)$/i
