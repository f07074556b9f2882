/*
 * Serves the fixed pages in `AGREEMENTS` as plain HTML, with one GET route for each path, and
 * builds the bodies once, when `agreements` is called.
 */
import type { ServicesBase } from '../index.ts'
import { sendPage } from '../plain-page.ts'

const AGREEMENTS = [
  {
    path: '/user-service-agreement',
    title: '用户服务协议',
    text: [
      '这是 Velquarin 在本机运行的试用服务。账号、企业和余额只存在于这台电脑上，不代表任何真实的权益。',
      '请勿在此填写真实的密码。服务停止后，未保存到文件夹的数据会一并清除。',
    ],
  },
  {
    path: '/privacy-policy',
    title: '隐私政策',
    text: [
      '试用服务只在本机处理您填写的手机号、账号和企业信息，不会发送到其他地方。',
      '密码只以加盐散列的形式保存；验证码只显示在启动服务的终端里，不会发送短信。',
    ],
  },
]

/** The pages that a person agrees to when they sign in. */
export function agreements({ server }: ServicesBase): void {
  for (const { path, title, text } of AGREEMENTS) {
    // Titles and lines enter the markup unescaped, so a `<` or `&` added to them is read as HTML.
    const body = `<h1>${title}</h1>${text.map((line) => `<p>${line}</p>`).join('')}`
    server.on(`GET ${path}`, (call) => sendPage(call, title, body))
  }
}
