/*
 * Checks which features end up running for a profile, by laying the desktop's patches over a small
 * set of host rows and reading the composed result. The helper takes the profile's own switches,
 * the user's patch and the disabled bundles, and boils the rows down to one flag per feature plus
 * the team's config.
 */
import { expect, test } from 'vitest'
import { desktopLayer } from './desktop-layer.ts'
import { composeRows } from './loader-rows.ts'

const TEAM_BUNDLE = '@kestrove-ai/kvr-experimental-agent-team-profile'

/** Whether the features run in a profile with these switches. */
function features(profile: Record<string, unknown>, agentTeamEnabled?: unknown, disabled: string[] = []) {
  // Left undefined, the user's switch falls through to the profile's default.
  const user = [{ id: 'desktop-shell', config: { agentTeamEnabled } }]
  const layer = desktopLayer({ kvr: { profile } }, new Set(disabled), user)
  const host = ['schedule', 'ui-schedule', 'agent-team', 'tool-agent-team', 'ui-agent-team'].map((id) => ({ id }))
  const rows = composeRows([{ insert: host }], layer)
  // Matches by ending, so 'agent-team' also covers the tool and ui rows; one disabled row makes
  // the whole feature false.
  const on = (id: string) => rows.filter((row) => row.id?.endsWith(id)).every((row) => row.disabled !== true)
  const { config } = rows.find((row) => row.id === 'agent-team')!
  return { schedule: on('schedule'), team: on('agent-team'), ...(config as object) }
}

// The user's switch wins over the profile's: false there and true here gives true.
test.each([
  [features({}), { schedule: false, team: true, defaultEnabled: true }],
  [features({ desktopScheduleEnabled: true }), { schedule: true, team: true, defaultEnabled: true }],
  [features({ desktopAgentTeamEnabled: false }), { schedule: false, team: false, defaultEnabled: false }],
  [features({}, undefined, [TEAM_BUNDLE]), { schedule: false, team: false, defaultEnabled: false }],
  [features({ desktopAgentTeamEnabled: false }, true), { schedule: false, team: true, defaultEnabled: true }],
  [features({}, false), { schedule: false, team: false, defaultEnabled: false }],
])('the switches of a profile: %j', (found, expected) => {
  expect(found).toEqual(expected)
})

test('a switch of another kind is an error', () => {
  expect(() => features({}, 'yes')).toThrow('kvr-plugin-desktop: agentTeamEnabled must be a boolean')
})
