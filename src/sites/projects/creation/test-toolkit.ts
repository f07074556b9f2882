/*
 * Lets tests create toolkit projects without a registry. NPM is the source of a small program that
 * answers the npm commands a creation runs, by editing the manifests or writing bare package
 * folders, and exits with 1 for an unknown command. testToolkit wraps the real scaffold script, so
 * the files of the template are the true ones.
 */
import path from 'node:path'
import type { SiteToolkit } from 'kvr-plugin-velquarin-provider'
import { packageFile } from '../../../common/package-paths.ts'
import { testFolder } from '../../../common/test-folder.ts'
import { EDITOR_PACKAGE } from '../../editor/version.ts'

/** Does offline what a new site needs of npm. The site itself does not start. */
export const NPM = `
const fs = require('node:fs')
const [command, name] = process.argv.slice(2)
const change = (file, edit) => {
  const content = JSON.parse(fs.readFileSync(file, 'utf8'))
  edit(content)
  fs.writeFileSync(file, JSON.stringify(content))
}
const editor = '${EDITOR_PACKAGE}'
if (command === 'view') console.log('"1.2.3"')
else if (command === 'install') {
  change('package.json', (manifest) => (manifest.dependencies[editor] = '1.2.3'))
  change('package-lock.json', ({ packages }) => {
    packages[''].dependencies[editor] = '1.2.3'
    packages['node_modules/' + editor] = { version: '1.2.3' }
  })
} else if (command === 'ci') {
  for (const [name, version] of [['astro', '7.5.3'], [editor, '1.2.3']]) {
    fs.mkdirSync('node_modules/' + name, { recursive: true })
    fs.writeFileSync('node_modules/' + name + '/package.json', JSON.stringify({ name, version }))
  }
} else if (name === 'build-tokens') import(process.cwd() + '/scripts/build-tokens.mjs')
else process.exitCode = 1`

/** The maker's template. \`more\` is a program that runs after its copy was made in the folder \`site\`. */
export function testToolkit(more = ''): SiteToolkit {
  const entry = packageFile('platform/maker/kvr-plugin-velquarin-provider/toolkit/scaffold.mjs')
  // The script is imported into the same process and so sees the same arguments. The import is
  // awaited, so the code in more runs after the script's top level has finished and finds its copy
  // in site, the value after --dest.
  const folder = testFolder({
    'scaffold.mjs': `
      import fs from 'node:fs'
      const site = process.argv[process.argv.indexOf('--dest') + 1]
      await import(${JSON.stringify(entry)})
      ${more}`,
  })
  const versions = { packageVersion: '1', manifestVersion: '2', toolVersion: '3', templateDigest: 'digest' }
  // Nothing is installed: the work gets the path of the wrapper at once, and its result is passed
  // through.
  return {
    withInstalled: async (work) => await work({ scaffoldEntry: path.join(folder, 'scaffold.mjs'), ...versions }),
  }
}
