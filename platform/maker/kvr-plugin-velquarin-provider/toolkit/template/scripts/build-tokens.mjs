// Writes the tokens of design/tokens.json as custom properties, and the names by which Tailwind knows them.
import { mkdir, readFile, writeFile } from 'node:fs/promises'

const THEME_KEYS = {
  color: 'colors',
  font: 'fontFamily',
  radius: 'borderRadius',
  shadow: 'boxShadow',
  space: 'spacing',
}

const root = new URL('../', import.meta.url)
const tokens = JSON.parse(await readFile(new URL('design/tokens.json', root), 'utf8'))

const properties = []
const theme = {}
for (const [group, values] of Object.entries(tokens)) {
  const key = THEME_KEYS[group]
  if (!key) throw new Error(`design/tokens.json: there is no group "${group}"`)
  theme[key] = {}
  for (const [name, value] of Object.entries(values)) {
    properties.push(`  --site-${group}-${name}: ${value};`)
    theme[key][name] = `var(--site-${group}-${name})`
  }
}

const note = 'Written by "npm run build-tokens" from design/tokens.json.'
await mkdir(new URL('src/styles/', root), { recursive: true })
await writeFile(new URL('src/styles/tokens.css', root), `/* ${note} */\n:root {\n${properties.join('\n')}\n}\n`)
await writeFile(
  new URL('tailwind.config.cjs', root),
  `// ${note}\nmodule.exports = ${JSON.stringify({ theme: { extend: theme } }, null, 2)}\n`,
)
