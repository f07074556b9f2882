// node scaffold.mjs --dest <empty folder> [--settings <JSON>]: makes a site of the template there.
import { cp, readdir, readFile, writeFile } from 'node:fs/promises'
import path from 'node:path'
import { parseArgs } from 'node:util'

const { values } = parseArgs({ options: { dest: { type: 'string' }, settings: { type: 'string', default: '{}' } } })
if (!values.dest) throw new Error('--dest is missing')
const settings = JSON.parse(values.settings)
const site = path.resolve(values.dest)
const present = await readdir(site).catch(() => [])
if (present.length) throw new Error('The folder is not empty')

await cp(path.join(import.meta.dirname, 'template'), site, { recursive: true })
const configFile = path.join(site, 'planning/site.config.json')
const config = { ...JSON.parse(await readFile(configFile, 'utf8')), ...settings }
await writeFile(configFile, `${JSON.stringify(config, null, 2)}\n`)
