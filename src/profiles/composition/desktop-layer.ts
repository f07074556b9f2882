import { type LoaderPatch, PROFILE_PATCH_FILENAME, type ProfileManifest } from '@kestrove-ai/kvr-app-boot'
import { DESKTOP_SETTINGS_NAMESPACE } from '../../common/desktop-shell-contract.ts'
import { packageFile } from '../../common/package-paths.ts'
import { RETIRED_TEAM_BUNDLE } from '../desktop-profile.ts'
import { profileSection } from '../profile-manifest.ts'
import { composeRows, rowConfig } from './loader-rows.ts'
import { loadDesktopOverlayPatches } from './patch-file.ts'

/** Switches the rows of scheduled work off. */
export const WITHOUT_SCHEDULE: readonly LoaderPatch[] = [
  { id: 'schedule', disabled: true },
  { id: 'ui-schedule', disabled: true },
]

/**
 * What the desktop adds to the host's web bundles: its own patch, with the features that this
 * profile switches on or off. The user's patches are asked, because they may set a switch.
 */
export function desktopLayer(
  manifest: ProfileManifest,
  disabledBundles: ReadonlySet<string>,
  userPatches: readonly LoaderPatch[],
): LoaderPatch[] {
  const section = profileSection(manifest)
  const layer = loadDesktopOverlayPatches(packageFile(PROFILE_PATCH_FILENAME))
  if (section.desktopScheduleEnabled !== true) layer.push(...WITHOUT_SCHEDULE)

  const shell = composeRows(layer, userPatches).find((row) => row.id === DESKTOP_SETTINGS_NAMESPACE)
  const teamByDefault = section.desktopAgentTeamEnabled !== false && !disabledBundles.has(RETIRED_TEAM_BUNDLE)
  const team = rowConfig(shell).agentTeamEnabled ?? teamByDefault
  if (typeof team !== 'boolean') throw new Error('kvr-plugin-desktop: agentTeamEnabled must be a boolean')
  return [
    ...layer,
    { id: 'agent-team', disabled: !team, config: { defaultEnabled: team } },
    { id: 'tool-agent-team', disabled: !team },
    { id: 'ui-agent-team', disabled: !team },
  ]
}
