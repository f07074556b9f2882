import type { Context } from '@kestrove-ai/ravlin'
import { ASTRO_VISUAL_EDITOR_REPO_ROUTE } from 'kvr-plugin-astro-visual-editor'
import { SITE_PUBLISH_CONFIG_ROUTE } from 'kvr-plugin-velquarin-provider/contracts'
import { messageOf } from '../common/message-of.ts'
import { registerPrivateRoute } from '../common/private-route.ts'
import { registerSiteGitTool } from '../sites/projects/agent-tools/site-git-tool.ts'
import { registerSiteRuntimeTool } from '../sites/projects/agent-tools/site-runtime-tool.ts'
import type { LocalSitesService } from '../sites/projects/local-sites.ts'
import { publishSiteRoot, resolveCloudSiteForRoot, type SitePublishParts } from '../sites/publishing/site-publish.ts'
import { handleSitePublishConfigRequest } from '../sites/publishing/site-publish-config-route.ts'
import { SitePublishTracker } from '../sites/publishing/site-publish-tracker.ts'
import type { SessionPrompter } from '../sites/saving/session-prompt.ts'
import type { SiteIntegrationService } from '../sites/saving/site-integration.ts'
import type { SiteSaveService } from '../sites/saving/site-save.ts'
import { handleVisualEditorRepoRequest } from '../sites/saving/visual-editor-repo-route.ts'

interface SiteEditingParts extends SitePublishParts {
  sites: LocalSitesService
  prompter: SessionPrompter
  integration: SiteIntegrationService
  saves: SiteSaveService
}

/** With what a user and an agent work on one site, up to its publication. Answers who follows the builds. */
export function offerSiteEditing(ctx: Context, parts: SiteEditingParts): SitePublishTracker {
  const { sites, prompter, integration, saves } = parts
  const tracker = new SitePublishTracker(sites, (...wish) => publishSiteRoot(parts, ...wish))

  registerPrivateRoute(ctx, SITE_PUBLISH_CONFIG_ROUTE, 'desktop: publication domain configuration', (...asked) =>
    handleSitePublishConfigRequest(...asked, sites),
  )
  const editorServices = {
    ...{ repo: sites, integration, save: saves },
    publish: tracker.start.bind(tracker),
    publishStatus: tracker.inspect.bind(tracker),
    resolveCloudSite: (root: string) => resolveCloudSiteForRoot({ sites }, root),
  }
  const editorFailed = (cause: unknown) =>
    ctx.logger.error(`kvr-plugin-desktop: visual editor repo request failed: ${messageOf(cause)}`)
  const editorLabel = 'kvr-plugin-desktop: visual editor repository route'
  registerPrivateRoute(ctx, ASTRO_VISUAL_EDITOR_REPO_ROUTE, editorLabel, (...asked) =>
    handleVisualEditorRepoRequest(...asked, editorServices, editorFailed),
  )

  ctx.inject(['tools', 'desktopNpm'], (scope) => registerSiteRuntimeTool(scope, scope.desktopNpm, sites))
  ctx.inject(['tools', 'desktopGitBootstrap'], (scope) =>
    registerSiteGitTool(scope, scope.desktopGitBootstrap, process.platform, sites, prompter.assertSiteSaveCurrent),
  )
  return tracker
}
