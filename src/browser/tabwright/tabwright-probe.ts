/*
 * Asks the tool for its status and sorts the outcome into an availability with a sentence for
 * people. An answer is judged by its connected browsers and protocol, a failure by its kind, exit
 * code and wording. Both ways end in the same probe shape, which the error class can carry to
 * callers that can't go on without the browser.
 */
import { messageOf } from '../../common/message-of.ts'
import { isRecord } from '../../common/records.ts'
import { isMissing } from '../../common/regular-file.ts'
import type { Payload } from './tabwright-answer.ts'
import { askTabwright } from './tabwright-answer.ts'
import { TabwrightError } from './tabwright-error.ts'
import type { TabwrightRunner } from './tabwright-processes.ts'

export type TabwrightAvailability =
  'READY' | 'BROWSER_NOT_CONNECTED' | 'VERSION_MISMATCH' | 'CLI_MISSING' | 'UNAVAILABLE'

export interface TabwrightProbe {
  availability: TabwrightAvailability
  /** A sentence for people. */
  reason: string
  /** The connected ones, as the tool tells of them. */
  browsers: Payload[]
  /**
   * Present only when the tool said true or false; absent means that it isn't known, as after a
   * failed probe.
   */
  extensionInstalled?: boolean
}

/** A tool that can do without the user's own browser goes on then. */
export class TabwrightUnavailableError extends TabwrightError {
  override readonly name = 'TabwrightUnavailableError'
  readonly probe: TabwrightProbe

  constructor(probe: TabwrightProbe) {
    // The code follows the availability: `CLI_MISSING` becomes `TABWRIGHT_CLI_MISSING`.
    super(probe.reason, `TABWRIGHT_${probe.availability}`)
    this.probe = probe
  }
}

/** Also for an error of another copy of this module. */
export function isTabwrightUnavailable(error: unknown): error is TabwrightUnavailableError {
  return error instanceof Error && error.name === 'TabwrightUnavailableError'
}

const PROBE_TIMEOUT_MS = 5000
const NOT_CONNECTED =
  'Tabwright is installed, but no supported browser is connected. Start Chrome or Edge with the Tabwright extension enabled.'

/** Whether the user's browser can be used now. Only a cancellation is thrown. */
export async function probeTabwright(runner: TabwrightRunner, signal?: AbortSignal): Promise<TabwrightProbe> {
  try {
    const options = { signal, timeoutMs: PROBE_TIMEOUT_MS, tag: 'tabwright:probe' }
    return readStatus(await askTabwright(runner, ['status'], options))
  } catch (error) {
    const [availability, reason] = readFailure(error)
    return { availability, reason, browsers: [] }
  }
}

function readStatus(status: Payload): TabwrightProbe {
  const browsers = Array.isArray(status.browsers) ? status.browsers.filter(isRecord) : []
  const { extension_installed: extensionInstalled, protocol_version: protocol, version_skew_browsers: skewed } = status
  const [, major, minor] = (typeof protocol === 'string' && /^(\d+)\.(\d+)$/.exec(protocol)) || []
  // Judged only while no browser is connected. '1.5' and '2.0' are a mismatch, while '1.10' passes
  // because the parts are compared as numbers. A protocol in another form, such as '1.6.2', isn't
  // judged here.
  if (!browsers.length && major && (Number(major) !== 1 || Number(minor) < 6)) {
    const reason = `正在运行的 twk 服务协议为 ${protocol}。请在启动它的终端或宿主应用中升级并重启服务。`
    return { availability: 'VERSION_MISMATCH', reason, browsers }
  }

  // With a connected browser a skew only changes the sentence; without one it becomes the reason
  // for the mismatch.
  const hasSkew =
    (Array.isArray(skewed) && skewed.length > 0) || browsers.some(({ version_skew }) => version_skew === true)
  const answer = (availability: TabwrightAvailability, reason: string) => ({
    availability,
    reason,
    browsers,
    ...(typeof extensionInstalled === 'boolean' && { extensionInstalled }),
  })
  if (browsers.length) {
    return answer(
      'READY',
      hasSkew ? 'Tabwright is ready with a compatible protocol-skew warning.' : 'Tabwright is ready.',
    )
  }
  return hasSkew
    ? answer('VERSION_MISMATCH', 'Tabwright is installed, but its browser protocol is incompatible.')
    : answer('BROWSER_NOT_CONNECTED', NOT_CONNECTED)
}

function readFailure(error: unknown): [TabwrightAvailability, string] {
  if (isMissing(error)) return ['CLI_MISSING', 'Tabwright CLI (twk) is not installed or is not on PATH.']
  if (!(error instanceof TabwrightError)) {
    // Thrown again from inside the caller's catch, so a cancellation leaves `probeTabwright` as a
    // rejection.
    if (error instanceof Error && error.name === 'AbortError') throw error
    // Without the right to run it, or made for another machine.
    return ['UNAVAILABLE', messageOf(error)]
  }
  // Looked at before the wording. The result is attached to errors about empty or invalid output
  // too, so the exit code counts there as well.
  if (error.result?.code === 5)
    return ['VERSION_MISMATCH', 'Tabwright CLI and browser extension versions are incompatible.']
  const said = `${error.message} ${error.result?.stderr ?? ''}`
  if (/no browsers? .*connected|browser .*not connected|0 browsers connected/i.test(said))
    return ['BROWSER_NOT_CONNECTED', NOT_CONNECTED]
  // Must come after the search of the wording: the message of this error quotes the start of the
  // output, so plain text that says no browser is connected has already been recognised.
  if (error.code === 'TABWRIGHT_INVALID_JSON')
    return ['VERSION_MISMATCH', 'Tabwright returned an incompatible status response.']
  return ['UNAVAILABLE', messageOf(error)]
}
