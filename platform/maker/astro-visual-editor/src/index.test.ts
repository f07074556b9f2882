import { expect, test } from 'vitest'
import astroVisualEditor from './index.ts'

function scriptsOf(projectRoot: string, command: 'dev' | 'build'): string[] {
  const scripts: string[] = []
  const injectScript = (_stage: 'head-inline', content: string) => void scripts.push(content)
  astroVisualEditor({ projectRoot }).hooks['astro:config:setup']({ command, injectScript })
  return scripts
}

test('pages of the dev server name their project in a text that can be read without running it', () => {
  // Backslashes, quotes and a closing tag would each break a script that inserted the path
  // unescaped.
  const projectRoot = 'C:\\sites\\"tea" </script>'
  const [script = ''] = scriptsOf(projectRoot, 'dev')
  expect(script).toMatch(/meta\.name\s*=\s*"kvr-visual-editor"/)
  const [, text = ''] = /meta\.content\s*=\s*("(?:[^"\\]|\\.)*")\s*;/.exec(script) ?? []
  // The outer parse undoes the script's string literal, the inner one reads the JSON it holds.
  expect(JSON.parse(JSON.parse(text))).toEqual({ projectRoot })
  expect(script).not.toContain('</script')
  expect(scriptsOf(projectRoot, 'build')).toEqual([])
})
