// The styles of a new site, whose record says which of them are the application's.

import path from 'node:path'
import { load, text, write } from './home.mjs'

const OUTPUTS = ['src/styles/tokens.css', 'tailwind.config.cjs']
const styles = () => load('src/sites/projects/local-site-toolkit-styles.ts')

async function prepare(home) {
  const { prepareToolkitStyles } = await styles()
  const npm = { runNpm: async () => write(home, Object.fromEntries(OUTPUTS.map((name) => [`site/${name}`, 'made']))) }
  const operation = { signal: new AbortController().signal, progress: () => undefined }
  await prepareToolkitStyles(path.join(home, 'site'), npm, undefined, operation, false)
}

export const siteProjectScenarios = {
  'site project: its styles': {
    setup: (home) => write(home, { 'site/planning/site.config.json': {}, 'site/src/styles/global.css': '' }),
    change: prepare,
    // Ready, to be made, or told that the user has to look.
    async read(home) {
      const { checkToolkitStyleRetry } = await styles()
      const state = await checkToolkitStyleRetry(path.join(home, 'site'), false).catch((error) => error.message)
      const isWhole = OUTPUTS.every((name) => text(home, `site/${name}`) === 'made')
      return state === true ? `ready, and whole: ${isWhole}` : String(state)
    },
    again: false,
    sound: /^上次样式生成未正常结束/,
  },
}
