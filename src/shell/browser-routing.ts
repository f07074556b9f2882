import type { PromptSection } from '@kestrove-ai/kvr-agent'
import type { Tools } from '@kestrove-ai/kvr-tools'

const TEXT =
  '桌面浏览器任务必须从 browser_open 开始。默认使用侧栏 Agent 浏览器；只有用户在浏览器设置中启用并选择 Chrome 或 Edge，且扩展已连接时，才使用 Tabwright。外部浏览器未就绪时先提示修复。twk 服务版本不兼容时调用 ask_user 展示「升级并继续」和「暂不升级」单选卡。选择暂不升级或跳过就停止；选择升级并继续后用 Bash 执行 twk update --yes --no-restart-daemon，比较 twk --version 和 twk status --json 的 daemon_version；仅版本不一致时执行 twk daemon restart 并复查。成功后用原 URL 继续 browser_open，失败报告实际错误；不要自动启动、后台重试、跨执行端回放或先用 Bash/twk 建立另一套会话。后续使用返回的 sessionId 调用同一组 browser_* 工具，不要用 twk 查询或操作侧栏浏览器。导航或点击后读取新的 browser_snapshot；URL 暂时不变不能证明打开了新标签页。截图不可见时不得声称已看到截图内容。'

/** How agents choose between the browsers. One that has no browser is not told of any. */
export function browserRouting(tools: Pick<Tools, 'get'>): PromptSection {
  return {
    name: 'desktop:browser-routing',
    order: 90,
    text: (agent) => (tools.get('browser_open', agent) ? TEXT : ''),
  }
}
