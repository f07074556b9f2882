import { execFile } from 'node:child_process'
import { promisify } from 'node:util'
import type { AccessKind, AccessStatus } from './contract.ts'

type Ask = (script: string, args: readonly string[]) => Promise<string>

/** What macOS lets the application use. */
export async function readSystemAccess(ask: Ask = askMac): Promise<Record<AccessKind, AccessStatus>> {
  return JSON.parse(await ask(READ, []))
}

/** Has macOS ask the user, who answers in his own time. It asks only once for each kind. */
export async function askForSystemAccess(kinds: readonly AccessKind[], ask: Ask = askMac): Promise<void> {
  await ask(REQUEST, kinds)
}

/** The system counts what this program asks for as the application's own. */
async function askMac(script: string, args: readonly string[]): Promise<string> {
  const { stdout } = await promisify(execFile)('/usr/bin/osascript', ['-l', 'JavaScript', '-e', script, ...args])
  return stdout
}

const FRAMEWORKS = `
ObjC.import('AVFoundation')
ObjC.import('ApplicationServices')
ObjC.bindFunction('AXIsProcessTrustedWithOptions', ['bool', ['id']])
ObjC.bindFunction('CGPreflightScreenCaptureAccess', ['bool', []])
ObjC.bindFunction('CGRequestScreenCaptureAccess', ['bool', []])
const microphone = () => Number($.AVCaptureDevice.authorizationStatusForMediaType('soun'))`

const READ = `${FRAMEWORKS}
const decided = (granted) => (granted ? 'granted' : 'not-determined')
function run() {
  return JSON.stringify({
    microphone: ['not-determined', 'restricted', 'denied', 'granted'][microphone()],
    accessibility: decided($.AXIsProcessTrustedWithOptions($({}))),
    'screen-recording': decided($.CGPreflightScreenCaptureAccess()),
  })
}`

// Whoever opens the microphone brings up the question, and finds it silent until it is answered.
const REQUEST = `${FRAMEWORKS}
function run(kinds) {
  if (kinds.includes('accessibility')) $.AXIsProcessTrustedWithOptions($({ AXTrustedCheckOptionPrompt: true }))
  if (kinds.includes('screen-recording')) $.CGRequestScreenCaptureAccess()
  if (!kinds.includes('microphone') || microphone() !== 0) return
  const device = $.AVCaptureDevice.defaultDeviceWithMediaType('soun')
  if (device.isNil()) throw new Error('There is no microphone.')
  const input = $.AVCaptureDeviceInput.deviceInputWithDeviceError(device, null)
  for (let waited = 0; microphone() === 0 && waited < 120; waited += 0.5) delay(0.5)
}`
