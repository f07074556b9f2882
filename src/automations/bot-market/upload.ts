/*
 * Builds the object to be published from an unknown input, field by field, so that unlisted fields
 * are dropped. Small readers check one value each and throw an error whose message is meant for
 * the user. Texts are trimmed before they are judged, and the trimmed form is what gets published.
 * The order of the calls decides which message comes first when several rules are broken:
 * permissions, icon, skills, creator, then the rest.
 */
import { isRecord } from '../../common/records.ts'
import type { BotMarketIcon } from './avatar.ts'
import { isMarketIconColor, isMarketIconShape } from './avatar.ts'

/** All that is ever published of a bot. */
export interface BotMarketUpload extends BotMarketIcon {
  creatorName: string
  botName: string
  intro: string
  categoryId: string
  content: {
    rolePosition: string
    allowCreateBot: boolean
    allowGroupChat: boolean
    memories: { content: string }[]
    skills: { capabilityId: string }[]
    routines: { routineName: string; scheduleDesc: string; actionDesc: string }[]
  }
}

const MOST_MEMBERS = 20
const MOST_CREATOR_LETTERS = 64

/** Takes over what may be published and nothing else. The user sees the message of the first rule that is broken. */
export function marketUploadPayload(input: unknown): BotMarketUpload {
  const upload = record(input)
  const content = record(upload.content)
  const allowCreateBot = permission(content.allowCreateBot)
  const allowGroupChat = permission(content.allowGroupChat)
  const iconShape = required(upload.iconShape, '图标形状')
  const iconColor = required(upload.iconColor, '图标颜色')
  check(isMarketIconShape(iconShape), '请选择有效的客户端内置图标。')
  check(isMarketIconColor(iconColor), '图标颜色应为客户端内置颜色 ID 或 #RRGGBB。')
  // Skills and packages share one list and so one limit: 12 skills and 9 packages make 21, one too
  // many.
  const skills = members(content.skills, '技能和技能包合计', ({ capabilityId }) => ({
    capabilityId: identifier(capabilityId, '能力 ID'),
  }))
  // Compares the trimmed ids, so `a` and ` a ` count as the same.
  check(new Set(skills.map(({ capabilityId }) => capabilityId)).size === skills.length, '技能或技能包重复。')
  const creatorName = required(upload.creatorName, '创建者')
  // `length` counts UTF-16 units, so an emoji outside the basic plane takes two of the 64.
  check(creatorName.length <= MOST_CREATOR_LETTERS, `创建者最多 ${MOST_CREATOR_LETTERS} 字。`)
  return {
    creatorName,
    botName: required(upload.botName, 'Bot 名称'),
    intro: upload.intro === undefined ? '' : text(upload.intro, '一句话'),
    categoryId: identifier(upload.categoryId, '分类'),
    iconShape,
    iconColor,
    content: {
      rolePosition: required(content.rolePosition, '简介'),
      allowCreateBot,
      allowGroupChat,
      memories: members(content.memories, '记忆', (memory) => ({ content: required(memory.content, '记忆内容') })),
      skills,
      routines: members(content.routines, '例行任务', ({ routineName, scheduleDesc, actionDesc }) => ({
        routineName: required(routineName, '任务名称'),
        scheduleDesc: required(scheduleDesc, '任务时间'),
        actionDesc: required(actionDesc, '任务执行说明'),
      })),
    },
  }
}

function record(value: unknown): Record<string, unknown> {
  check(isRecord(value), '上传内容格式不正确。')
  return value
}

function permission(value: unknown): boolean {
  check(value === undefined || typeof value === 'boolean', '团队管理权限必须是布尔值。')
  // A missing permission is a refusal. Null doesn't get this far, as it is neither undefined nor a
  // boolean.
  return value ?? false
}

function members<Member>(value: unknown, label: string, read: (member: Record<string, unknown>) => Member): Member[] {
  // Leaving a list out is allowed; null is not an array and fails below.
  if (value === undefined) return []
  check(Array.isArray(value) && value.length <= MOST_MEMBERS, `${label}最多 ${MOST_MEMBERS} 项。`)
  return value.map((member) => read(record(member)))
}

function identifier(value: unknown, label: string): string {
  const id = required(value, label)
  // Without the `u` and `i` flags `\w` is ASCII only: letters, digits and the underscore.
  check(/^[\w-]+$/.test(id), `${label}无效。`)
  return id
}

function required(value: unknown, label: string): string {
  const found = text(value, label)
  // The text is trimmed already, so one of spaces alone fails here.
  check(found, `${label}不能为空。`)
  return found
}

function text(value: unknown, label: string): string {
  check(typeof value === 'string', `${label}格式不正确。`)
  return value.trim()
}

/**
 * The `asserts` return type lets callers use the value with its narrowed type after the call, with
 * no cast.
 */
function check(holds: unknown, message: string): asserts holds {
  if (!holds) throw new Error(message)
}
