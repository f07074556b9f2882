/*
 * Maps the settings page's requests to the controller and turns what it answers into status and
 * body. Reading has a handler of its own; the actions are built by one factory from a description
 * that names the parser, the call and the answer to a failure. A body is parsed first, then the
 * controller runs, and a restart it asks for is handed on to run after the response. Handlers keep
 * no state: controller and reporter come in with each call, and the table at the end of the
 * handlers ties each to its path.
 */
import type { IncomingMessage, ServerResponse } from 'node:http'
import { isExactRecord } from '../common/desktop-loopback.ts'
import { answerPrivateRequest, type PrivateAnswer, parseEmptyRequest } from '../common/private-route.ts'
import { isMarketProvider } from '../profiles/composition/market-provider-contract.ts'
import { assertDesktopProfileName } from '../profiles/profile-name.ts'
import {
  DESKTOP_DIAGNOSTICS_EXPORT_PATH,
  DESKTOP_MARKET_SELECT_PATH,
  DESKTOP_PROFILE_CREATE_PATH,
  DESKTOP_PROFILE_CREATE_WINDOW_PATH,
  DESKTOP_PROFILE_DELETE_PATH,
  DESKTOP_PROFILE_ROLLBACK_PATH,
  DESKTOP_PROFILE_SELECT_PATH,
  DESKTOP_SETTINGS_PATH,
  DESKTOP_TERMINAL_OPEN_PATH,
  type DesktopRestartAcceptance,
} from './desktop-settings-contract.ts'
import type { DesktopSettingsController, DesktopSettingsOperation } from './desktop-settings-controller.ts'

/**
 * The first three arguments belong to the request, the last two to the host, which has to bind
 * them before it can serve the routes.
 */
type DesktopSettingsHandler = (
  request: IncomingMessage,
  response: ServerResponse,
  expectedOrigin: string,
  controller: DesktopSettingsController,
  reportError: (operation: string, cause: unknown) => void,
) => Promise<void>

/**
 * 16384 bytes, far more than a profile or provider name needs; it bounds what is read for one
 * action.
 */
const MAX_SETTINGS_BODY_BYTES = 16 * 1024

export const handleDesktopSettingsRequest: DesktopSettingsHandler = (
  request,
  response,
  expectedOrigin,
  controller,
  reportError,
) =>
  answerPrivateRequest(request, response, expectedOrigin, {
    GET: {
      run: () => ({ value: controller.read() }),
      failure: { status: 500, message: 'desktop settings unavailable' },
      report: (cause) => reportError('read settings', cause),
    },
  })

/**
 * The actions are built while the module loads, above the functions they use. This works because
 * action and the parsers are function declarations, which are hoisted; as const arrow functions
 * they would throw here.
 */
export const handleDesktopProfileCreateRequest = action({
  operation: 'create profile',
  parse: parseProfileRequest,
  invalid: 'invalid profile creation request',
  // 201 as something new exists; the body is the whole refreshed view, so the page needs no second
  // request.
  run: (controller, name) => ({ status: 201, value: controller.createProfile(name) }),
  failure: { status: 409, message: 'profile could not be created' },
})

export const handleDesktopProfileCreateWindowRequest = action({
  operation: 'open Profile creator',
  parse: parseEmptyRequest,
  invalid: 'invalid Profile creator request',
  run: (controller) => ({ value: controller.openProfileCreator() }),
  failure: { status: 500, message: 'Profile creator could not be opened' },
})

export const handleDesktopProfileDeleteRequest = action({
  operation: 'delete profile',
  parse: parseProfileRequest,
  invalid: 'invalid profile deletion request',
  // Answers the view without the deleted profile. A refusal by the profile service rejects here
  // and becomes the 409 below.
  run: async (controller, name) => ({ value: await controller.deleteProfile(name) }),
  failure: { status: 409, message: 'profile could not be deleted' },
})

export const handleDesktopProfileRollbackRequest = action({
  operation: 'prepare last-known-good Profile restore',
  restart: 'restore last-known-good Profile restart',
  parse: parseEmptyRequest,
  invalid: 'invalid Profile rollback request',
  // May throw at once when there is nothing to go back to. The async run in the factory turns that
  // into a rejection, so it ends as the 409 below like any other failure.
  run: (controller) => restartAnswer(controller.rollbackProfile()),
  failure: { status: 409, message: 'last-known-good Profile could not be restored' },
})

export const handleDesktopProfileSelectRequest = action({
  operation: 'select profile',
  parse: parseProfileRequest,
  invalid: 'invalid profile selection request',
  // An unselectable name rejects and gives 409, while a restart the user declines is an accepted
  // answer with 200.
  run: async (controller, name) => restartAnswer(await controller.selectProfile(name)),
  failure: { status: 409, message: 'profile could not be selected' },
})

export const handleDesktopMarketSelectRequest = action({
  operation: 'select Market provider',
  parse: parseMarketRequest,
  invalid: 'invalid Market selection request',
  run: async (controller, provider) => restartAnswer(await controller.selectMarket(provider)),
  failure: { status: 500, message: 'Market selection could not be saved' },
})

export const handleDesktopTerminalOpenRequest = action({
  operation: 'open terminal',
  parse: parseEmptyRequest,
  invalid: 'invalid terminal request',
  run: (controller) => ({ value: controller.openTerminal() }),
  failure: { status: 500, message: 'terminal could not be opened' },
})

export const handleDesktopDiagnosticsExportRequest = action({
  operation: 'export diagnostics',
  parse: parseEmptyRequest,
  invalid: 'invalid diagnostic export request',
  run: async (controller) => ({ value: await controller.exportDiagnostics() }),
  failure: { status: 500, message: 'diagnostics could not be exported' },
})

/**
 * Hosts register the routes from this table, so a new handler has to be entered here to be reached
 * through it.
 */
export const DESKTOP_SETTINGS_HANDLERS: Readonly<Record<string, DesktopSettingsHandler>> = {
  [DESKTOP_SETTINGS_PATH]: handleDesktopSettingsRequest,
  [DESKTOP_PROFILE_CREATE_PATH]: handleDesktopProfileCreateRequest,
  [DESKTOP_PROFILE_CREATE_WINDOW_PATH]: handleDesktopProfileCreateWindowRequest,
  [DESKTOP_PROFILE_DELETE_PATH]: handleDesktopProfileDeleteRequest,
  [DESKTOP_PROFILE_ROLLBACK_PATH]: handleDesktopProfileRollbackRequest,
  [DESKTOP_PROFILE_SELECT_PATH]: handleDesktopProfileSelectRequest,
  [DESKTOP_MARKET_SELECT_PATH]: handleDesktopMarketSelectRequest,
  [DESKTOP_TERMINAL_OPEN_PATH]: handleDesktopTerminalOpenRequest,
  [DESKTOP_DIAGNOSTICS_EXPORT_PATH]: handleDesktopDiagnosticsExportRequest,
}

interface DesktopSettingsAction<T> {
  /** How the log names it when it fails, and the restart that may follow it. */
  operation: string
  /**
   * Without it a failed restart is reported as the operation followed by " restart", as in "select
   * Market provider restart".
   */
  restart?: string
  /**
   * Undefined means the body is refused with 400 and the invalid message, so it can't stand for a
   * valid input.
   */
  parse(value: unknown): T | undefined
  invalid: string
  run(controller: DesktopSettingsController, input: T): PrivateAnswer | Promise<PrivateAnswer>
  /**
   * The page sees only this fixed message; the cause goes to reportError.
   */
  failure: { status: number; message: string }
}

/**
 * Builds the POST handler for one action. T ties the parser to the call, so run gets exactly what
 * parse let through.
 */
function action<T>({ operation, parse, invalid, run, failure, ...more }: DesktopSettingsAction<T>) {
  const handler: DesktopSettingsHandler = (request, response, expectedOrigin, controller, reportError) =>
    answerPrivateRequest(request, response, expectedOrigin, {
      POST: {
        body: { maxBytes: MAX_SETTINGS_BODY_BYTES, parse, invalid },
        run: async (input: T) => {
          // Awaiting inside an async function covers calls that answer directly, answer a promise
          // or throw at once. afterResponse is taken out so that it can be wrapped before it is
          // passed on.
          const { afterResponse, ...answer } = await run(controller, input)
          if (!afterResponse) return answer
          // Starts only once the response is out, so a failure here can no longer change the
          // status; it is reported under its own name instead.
          const restart = async () => {
            try {
              await afterResponse()
            } catch (cause) {
              // The page has its answer already, and thrown it would end the application.
              reportError(more.restart ?? `${operation} restart`, cause)
            }
          }
          return { ...answer, afterResponse: restart }
        },
        failure,
        report: (cause) => reportError(operation, cause),
      },
    })
  return handler
}

/**
 * 202 tells the page that the choice takes effect with a restart, 200 that nothing more follows.
 * In the latter case the controller's operations carry no afterResponse.
 */
function restartAnswer({ response, afterResponse }: DesktopSettingsOperation<DesktopRestartAcceptance>): PrivateAnswer {
  return { status: response.restartRequired ? 202 : 200, value: response, afterResponse }
}

/**
 * The name must be the only key: { name: 'work', force: true } is refused as a whole. A name the
 * assertion rejects, such as "a/b" or "..", becomes undefined, so it counts as a bad request and
 * not as a failed action.
 */
function parseProfileRequest(value: unknown): string | undefined {
  if (!isExactRecord(value, 'name')) return undefined
  try {
    assertDesktopProfileName(value.name)
    return value.name
  } catch {
    return undefined
  }
}

/**
 * Unknown providers such as "other" end here with 400 and never reach the stored choice.
 */
function parseMarketRequest(value: unknown) {
  return isExactRecord(value, 'provider') && isMarketProvider(value.provider) ? value.provider : undefined
}
