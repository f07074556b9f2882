// Runs as a worker: strangers write pages, and some can keep a parser busy for minutes.
import { parentPort, workerData } from 'node:worker_threads'
import { convert } from 'html-to-text'

const { html, base } = workerData as { html: string; base: string }

const each = (selectors: string, options: object) => selectors.split(' ').map((selector) => ({ selector, ...options }))

parentPort?.postMessage(
  convert(html, {
    wordwrap: false,
    limits: { maxDepth: 500 },
    // With the title, and whether or not the page names its body.
    baseElements: { selectors: [] },
    selectors: [
      ...each('img script style noscript template svg iframe', { format: 'skip' }),
      ...each('h1 h2 h3 h4 h5 h6', { options: { uppercase: false } }),
      ...each('title table tr', { format: 'block' }),
      ...each('td th', { format: 'inlineSurround', options: { suffix: ' | ' } }),
      {
        selector: 'a',
        options: {
          noAnchorUrl: true,
          hideLinkHrefIfSameAsText: true,
          pathRewrite: (path: string) => URL.parse(path, base)?.href ?? path,
        },
      },
    ],
  }),
)
