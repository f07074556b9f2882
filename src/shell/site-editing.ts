import type { Context } from '@kestrove-ai/ravlin'
import { ASTRO_VISUAL_EDITOR_REPO_ROUTE } from 'kvr-plugin-astro-visual-editor'
import { SITE_PUBLISH_CONFIG_ROUTE } from 'kvr-plugin-velquarin-provider/contracts'
import { messageOf } from '../common/message-of.ts'
import { registerSiteGitTool } from '../sites/projects/agent-tools/git-tool.ts'
import { registerSiteRuntimeTool } from '../sites/projects/agent-tools/run-tool.ts'
import type { LocalSitesService } from '../sites/projects/local-sites.ts'
import { handleSitePublishConfigRequest } from '../sites/publishing/domain-route.ts'
import { publishSiteRoot, resolveCloudSiteForRoot, type SitePublishParts } from '../sites/publishing/publish.ts'
import { SitePublishTracker } from '../sites/publishing/tracker.ts'
import type { SiteIntegrationService } from '../sites/saving/merges.ts'
import type { SessionPrompter } from '../sites/saving/prompter.ts'
import { handleVisualEditorRepoRequest } from '../sites/saving/route.ts'
import type { SiteSaveService } from '../sites/saving/saves.ts'
import type { SiteHandlers } from './late-sites.ts'

interface SiteEditingParts extends SitePublishParts {
  sites: LocalSitesService
  prompter: SessionPrompter
  integration: SiteIntegrationService
  saves: SiteSaveService
}

interface SiteEditing {
  /** Follows the builds. */
  publications: SitePublishTracker
  handlers: Pick<SiteHandlers, typeof SITE_PUBLISH_CONFIG_ROUTE | typeof ASTRO_VISUAL_EDITOR_REPO_ROUTE>
}

/** With what a user and an agent work on one site, up to its publication. */
export function offerSiteEditing(ctx: Context, parts: SiteEditingParts): SiteEditing {
  const { sites, prompter, integration, saves } = parts
  const publications = new SitePublishTracker(sites, (...wish) => publishSiteRoot(parts, ...wish))
  const editorServices = {
    repo: sites,
    integration,
    save: saves,
    publish: publications.start.bind(publications),
    publishStatus: publications.inspect.bind(publications),
    resolveCloudSite: (root: string) => resolveCloudSiteForRoot({ sites }, root),
  }
  const editorFailed = (cause: unknown) =>
    ctx.logger.error(`kvr-plugin-desktop: visual editor repo request failed: ${messageOf(cause)}`)

  ctx.inject(['tools', 'desktopNpm'], (scope) => registerSiteRuntimeTool(scope, scope.desktopNpm, sites))
  ctx.inject(['tools', 'desktopGitBootstrap'], (scope) =>
    registerSiteGitTool(scope, scope.desktopGitBootstrap, process.platform, sites, prompter.assertSiteSaveCurrent),
  )
  return {
    publications,
    handlers: {
      [SITE_PUBLISH_CONFIG_ROUTE]: (...asked) => handleSitePublishConfigRequest(...asked, sites),
      [ASTRO_VISUAL_EDITOR_REPO_ROUTE]: (...asked) =>
        handleVisualEditorRepoRequest(...asked, editorServices, editorFailed),
    },
  }
}
