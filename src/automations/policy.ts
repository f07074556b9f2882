/** Tools that start turns of other bots, or change them. */
const SCHEDULED_BOT_TURN_TOOLS = new Set([
  'message_bot',
  'post_to_group',
  'group_relay',
  'stop_bot',
  'create_bot',
  'update_bot',
])

const SCHEDULED_BOT_TURN_REASON =
  '定时任务暂不支持派发新的 Bot 回合或修改 Bot 配置，请由当前 Bot 直接完成任务；需要团队协作时请在普通聊天中发起。'

const SCHEDULED_AGENT_TOOL_GUARD_REASON =
  '定时任务执行阶段不能创建、修改、预览或再次安排定时任务，请直接执行当前任务指令。'

/** A part of the agent's instructions, never a message: that would have a turn of its own. */
export const AUTOMATION_EXECUTION_POLICY = `【定时任务执行约束】
- 本次任务由 desktop-automations 插件按已设定的周期启动，现在就是执行时间。
- 把任务指令当作此刻要完成的操作，直接执行。
- 不要创建、修改、预览或触发任何定时任务，也不要调用 automation_* 或 schedule_* 工具。
- 指令中提到提醒或其他时间时，不要再询问时间，直接在本会话中给出提醒或完成操作。
- 不要用 browser_open 或 browser_navigate 打开智能体宿主自身的界面或其本机回环地址。
- 智能体浏览器只访问任务所需的页面。`

/**
 * Why the agent of a task may not call a tool, if it may not. People have turns in the same conversation: bots may be
 * called in those.
 */
export function runToolGuard(isActiveTurn: () => boolean) {
  return ({ name }: { name: string }): string | undefined => {
    if (SCHEDULED_BOT_TURN_TOOLS.has(name)) return isActiveTurn() ? SCHEDULED_BOT_TURN_REASON : undefined
    return /^(automation|schedule)_/.test(name) ? SCHEDULED_AGENT_TOOL_GUARD_REASON : undefined
  }
}
