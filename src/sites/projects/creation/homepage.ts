/*
 * Builds the source of an Astro page from a project name. The name and the help link become
 * constants in the front matter, and the fixed template below it shows them, so no project text is
 * ever pasted into the markup itself.
 */
import { resolveVelquarinBaseUrl } from 'kvr-plugin-velquarin-provider/contracts'

/** The page that a new project greets its user with. */
export function desktopLocalSiteHomepage(projectName: string): string {
  // Three dashes would end the part of the page in which the name stands.
  const title = JSON.stringify(projectName).replaceAll('--', '-\\u002d')
  // Only the origin of the base URL is used, so a path or query in it is dropped.
  const helpUrl = `${new URL(resolveVelquarinBaseUrl()).origin}/site-building-help`
  return `---\nconst title = ${title}\nconst helpUrl = ${JSON.stringify(helpUrl)}\n---\n\n${TEMPLATE}`
}

/**
 * {title} and {helpUrl} have no dollar sign, so they stay as they are here and Astro fills them
 * in.
 */
const TEMPLATE = `<!doctype html>
<html lang="zh-CN">
  <head>
    <meta charset="utf-8" />
    <meta name="viewport" content="width=device-width, initial-scale=1" />
    <meta name="robots" content="noindex" />
    <meta name="theme-color" content="#f6f8f7" />
    <title>开始建站 · {title}</title>
  </head>
  <body>
    <main>
      <section>
        <h1>「{title}」网站已初始化成功</h1>
        <p>在右侧对话中说说网站需要什么，页面会随之更新。</p>
      </section>
      <aside aria-label="更多建站技巧">
        <p>想更快做好网站？这里有更多方法：</p>
        <a href={helpUrl} target="_blank" rel="noopener noreferrer">建站技巧与帮助文档（在新标签页打开）</a>
      </aside>
    </main>
  </body>
</html>

<style is:global>
  * {
    box-sizing: border-box;
    margin: 0;
  }

  body {
    background: #f6f8f7;
    color: #17211d;
    font: 1.0625rem/1.75 system-ui, 'PingFang SC', 'Microsoft YaHei', 'Noto Sans CJK SC', sans-serif;
  }

  main {
    display: grid;
    align-content: center;
    justify-items: center;
    gap: 3rem;
    min-height: 100vh;
    padding: 4rem 2rem;
    text-align: center;
  }

  section {
    max-width: 44rem;
  }

  h1 {
    margin-bottom: 1.25rem;
    font-size: 2.5rem;
    line-height: 1.3;
    overflow-wrap: anywhere;
  }

  h1,
  p {
    text-wrap: balance;
  }

  aside {
    color: #55625c;
    font-size: 0.9375rem;
  }

  a {
    color: #0f5f4c;
    text-underline-offset: 0.25em;
  }

  @media (max-width: 640px) {
    main {
      gap: 2rem;
      padding: 2.5rem 1.25rem;
    }

    h1 {
      margin-bottom: 0.75rem;
      font-size: 1.75rem;
    }

    body {
      font-size: 1rem;
    }
  }
</style>
`
