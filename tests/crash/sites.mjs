// The list of the person's sites. No row of it may get lost, whatever else happens to it.
import assert from 'node:assert/strict'
import { once } from 'node:events'
import fs from 'node:fs'
import net from 'node:net'
import path from 'node:path'
import { load, text, write } from './home.mjs'

const FILE = 'local-sites.json'
const row = (name) => {
  const place = { root: `/nowhere/${name}`, url: 'http://127.0.0.1:4321/', port: 4321 }
  return { id: name, name, ...place, addedAt: '2026-01-01T00:00:00.000Z' }
}
const registry = { [FILE]: { version: 1, sites: [row('a'), row('b')] } }
const names = (sites) => sites.map(({ name }) => name).sort()

async function service(home) {
  const { LocalSitesService } = await load('src/sites/projects/local-sites.ts')
  return new LocalSitesService(path.join(home, FILE))
}

/** Each name by a service of its own, all at once. */
async function register(home, ...added) {
  await Promise.all(added.map(async (name) => await (await service(home)).registry.persist(row(name))))
}

export const siteScenarios = {
  'sites: one more': {
    setup: (home) => write(home, registry),
    change: (home) => register(home, 'c'),
    read: async (home) => names(await (await service(home)).list()).join(),
  },
  'sites: two more at once': {
    setup: (home) => write(home, registry),
    change: (home) => register(home, 'c', 'd'),
    read: (home) => siteScenarios['sites: one more'].read(home),
    sound: /^a,b(,c)?(,d)?$/,
  },
  'sites: one less': {
    setup: (home) => write(home, registry),
    change: async (home) => void (await (await service(home)).remove('a')),
    read: (home) => siteScenarios['sites: one more'].read(home),
  },
  'sites: one more, with a list that is unreadable': {
    setup: (home) => write(home, { [`${FILE}.away`]: registry[FILE] }),
    async change(home) {
      // Nobody can open a socket like a file, but anybody can put a file in its place.
      const file = path.join(home, FILE)
      fs.rmSync(file, { force: true })
      await once(net.createServer().listen(file), 'listening')
      await assert.rejects(register(home, 'c'), { code: 'ENXIO' })
    },
    read: (home) => {
      const isLeft = !fs.existsSync(path.join(home, FILE)) || fs.lstatSync(path.join(home, FILE)).isSocket()
      return names(JSON.parse(text(home, isLeft ? `${FILE}.away` : FILE)).sites).join()
    },
  },
}
