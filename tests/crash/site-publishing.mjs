// The domain that a site is published under, in the site's own configuration.

import path from 'node:path'
import { load, text, write } from './home.mjs'

const CONFIG = 'site/planning/site.config.json'
/** Of somebody whose site it is, and stays. */
const sites = { withPublishAccess: (_root, operation) => operation({ assertCurrent: () => undefined }) }

async function domain(home, wanted) {
  const { sitePublishDomain } = await load('src/sites/publishing/domain.ts')
  const root = path.join(home, 'site')
  const found = await sitePublishDomain(sites, root)
  return wanted ? await sitePublishDomain(sites, root, { ...found, domain: wanted }) : found
}

export const sitePublishingScenarios = {
  'site publishing: the domain': {
    setup: (home) => write(home, { [CONFIG]: { domain: 'old.example', tenantId: 1 } }),
    change: (home) => domain(home, 'new.example'),
    read: async (home) => `${(await domain(home)).domain}: ${JSON.parse(text(home, CONFIG)).tenantId}`,
  },
}
