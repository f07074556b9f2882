/*
 * Serves one fixed page with tips for building a site, put together once when the route is set up.
 */
import type { ServicesBase } from '../index.ts'
import { sendPage } from '../plain-page.ts'

const TIPS = [
  '先在对话中说明网站给谁看、希望访客做什么，再说需要哪些页面。',
  '想改某一处时，在页面上添加标注，指着它说要怎么改。',
  '颜色、字体和圆角写在 design/tokens.json 中，改好后运行 npm run build-tokens。',
]

/** The page that every new site leads to. */
export function siteHelp({ server }: ServicesBase): void {
  const title = '建站技巧与帮助文档'
  // Tips go into the markup as they stand, so a `<` in one must be written as an entity.
  const body = `<h1>${title}</h1><ul>${TIPS.map((tip) => `<li>${tip}</li>`).join('')}</ul>`
  server.on('GET /site-building-help', (call) => sendPage(call, title, body))
}
