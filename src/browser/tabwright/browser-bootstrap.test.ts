/*
 * Drives the recovery with made-up probes and launchers, so no browser is started and no tool is
 * asked. One helper plays back a list of probe answers and records launches and status events,
 * which the tests compare in their exact order. Time is real, with short deadlines where an
 * attempt is meant to run out. The last test replaces the recovery itself, to see how callers join
 * and leave a shared attempt.
 */
import { expect, test } from 'vitest'
import type {
  BrowserBootstrapResult,
  BrowserBootstrapStatusEvent,
  BrowserBootstrapTarget,
  BrowserConnectionObservation,
} from './browser-bootstrap.ts'
import { createBrowserBootstrap, recoverTabwright } from './browser-bootstrap.ts'
import { createConcurrentBrowserBootstrap } from './browser-bootstrap-concurrency.ts'
import type { TabwrightAvailability, TabwrightProbe } from './tabwright.ts'
import { tabwrightNotices } from './tabwright-notices.ts'

/**
 * `running` is left out, which counts as not running, so the recovery launches this one.
 */
const CHROME: BrowserBootstrapTarget = { id: 'c', browser: 'chrome', executablePath: '/chrome', source: 'default' }
/**
 * Lets a step hang for good, so that only the deadline or the caller can end it.
 */
const never = new Promise<never>(() => undefined)

function probeOf(availability: TabwrightAvailability, extensionInstalled?: boolean): TabwrightProbe {
  return { availability, reason: `It is ${availability}`, browsers: [], extensionInstalled }
}

/** A machine whose tool answers so, one after the other, and then the last one again. */
function machine(answers: (TabwrightProbe | Error)[], target: BrowserBootstrapTarget | undefined = CHROME) {
  const events: string[] = []
  const launches: string[] = []
  const bootstrap = createBrowserBootstrap({
    probe: async () => {
      // The last answer is never shifted out, so the waiting loop can ask for it again and again.
      const answer = answers.length > 1 ? answers.shift()! : answers[0]!
      if (answer instanceof Error) throw answer
      return answer
    },
    launcher: { resolveTarget: async () => target, launch: async ({ id }) => void launches.push(id) },
    timeoutMs: 300,
    pollMs: 5,
    // Writes phase and status into one text, so that a comparison covers both and also shows from
    // which event on the browser counts as launched.
    onStatus: ({ phase, status, launched }: BrowserBootstrapStatusEvent) =>
      events.push(`${phase} ${status}${launched ? ' launched' : ''}`),
  })
  return { bootstrap, events, launches }
}

test('a browser is started once, and its extension waited for', async () => {
  // The first answer leads to the launch, and the other three are seen while waiting. The error
  // counts as a disconnected extension, and `VERSION_MISMATCH` doesn't end the wait, though it
  // would end the attempt on the first look.
  const { bootstrap, events, launches } = machine([
    probeOf('BROWSER_NOT_CONNECTED'),
    new Error('The service restarts'),
    probeOf('VERSION_MISMATCH'),
    probeOf('READY', true),
  ])
  expect(await bootstrap.recover()).toMatchObject({
    status: 'READY',
    reason: 'READY',
    target: CHROME,
    launched: true,
    connected: true,
    fallback: false,
    outcome: 'ready',
    attempts: 1,
    lastObserved: { reason: 'It is READY' },
  })
  expect(launches).toEqual(['c'])
  // Looks during the wait announce nothing, so four answers yield only three events.
  expect(events).toEqual([
    'launch BROWSER_NOT_RUNNING',
    'wait EXTENSION_CONNECTING launched',
    'complete READY launched',
  ])
})

test('a browser that runs is left alone, and one that never connects is given up in time', async () => {
  const { bootstrap, events, launches } = machine([probeOf('UNAVAILABLE')], { ...CHROME, running: true })
  const result = await bootstrap.recover()
  // `attempts` counts launches, so it is 0 although the tool was asked many times.
  expect(result).toMatchObject({ status: 'TIMEOUT', reason: 'BOOTSTRAP_TIMEOUT', fallback: true, attempts: 0 })
  // A little below the deadline of 300 ms, because timer and clock may differ slightly.
  expect(result.elapsedMs).toBeGreaterThanOrEqual(290)
  expect(launches).toEqual([])
  expect(events).toEqual(['probe EXTENSION_DISCONNECTED', 'wait EXTENSION_CONNECTING', 'probe TIMEOUT'])
})

test.for<[string, TabwrightProbe, string[]]>([
  ['READY', probeOf('READY'), ['complete READY']],
  [
    'EXTENSION_NOT_INSTALLED',
    probeOf('READY', false),
    ['probe EXTENSION_NOT_INSTALLED', 'probe EXTENSION_NOT_INSTALLED'],
  ],
  ['CLI_MISSING', probeOf('CLI_MISSING'), ['probe CLI_MISSING', 'probe CLI_MISSING']],
])('nothing is started when it would change nothing: %s', async ([status, probe, expected]) => {
  // `READY` ends before the first announcement and so shows one event. The other two are announced
  // once as seen and once as the end.
  const { bootstrap, events, launches } = machine([probe])
  expect(await bootstrap.recover()).toMatchObject({ status, reason: status, launched: false })
  expect(events).toEqual(expected)
  expect(launches).toEqual([])
})

test('the user is told once for each attempt why agents do without their browser', async () => {
  const shown: string[] = []
  const told = createBrowserBootstrap({
    probe: async () => probeOf('READY', false),
    launcher: { resolveTarget: async () => undefined, launch: async () => undefined },
    onStatus: tabwrightNotices(
      () => 'zh',
      ({ title }) => shown.push(title),
    ),
  })
  // This attempt sends two events with the same status, yet a single notice is expected.
  await told.recover()
  expect(shown).toEqual(['Tabwright 扩展未连接'])
  // Lets the event loop turn between the attempts; the second one is expected to be told anew.
  await new Promise(setImmediate)
  await told.recover()
  expect(shown).toHaveLength(2)
})

test('whatever a step does, the attempt ends in time and says why', async () => {
  const disconnected: BrowserConnectionObservation = { status: 'BROWSER_NOT_RUNNING', connected: false, reason: 'None' }
  // The cases below override one step of this. As it stands, the browser starts but stays
  // unconnected until the 50 ms are over.
  const usual = {
    connection: { probe: async () => disconnected },
    launcher: { resolveTarget: async () => CHROME, launch: async () => undefined },
    timeoutMs: 50,
  }
  const fails = async () => {
    throw new Error('It is broken')
  }
  const { launcher } = usual
  // The reasons are parts of sentences, since `recoverTabwright` gives words where
  // `createBrowserBootstrap` gives codes. The last case expects only `Tabwright`, because the
  // deadline can strike during a pause or be noticed by the loop, and the texts differ.
  const cases: [Partial<Parameters<typeof recoverTabwright>[0]>, string, string][] = [
    [{ connection: { probe: () => never } }, 'TIMEOUT', 'Tabwright connection probing exceeded'],
    [{ resolveTarget: () => never }, 'TIMEOUT', 'Tabwright target resolution exceeded'],
    [{ resolveTarget: fails }, 'NO_SUPPORTED_BROWSER', 'It is broken'],
    [{ resolveTarget: async () => undefined }, 'NO_SUPPORTED_BROWSER', 'No configured or default'],
    [{ launcher: { ...launcher, launch: () => never } }, 'TIMEOUT', 'Tabwright launch exceeded'],
    [{ launcher: { ...launcher, launch: fails } }, 'LAUNCH_FAILED', 'It is broken'],
    [{}, 'TIMEOUT', 'Tabwright'],
  ]
  for (const [step, status, reason] of cases) {
    const result = await recoverTabwright({ ...usual, ...step })
    expect(result).toMatchObject({ status, reason: expect.stringContaining(reason), fallback: true })
  }
  // The caller gives up after 20 ms, long before the deadline, so the end is `CANCELLED` and no
  // fallback is asked for.
  const cancelled = await recoverTabwright(
    { ...usual, timeoutMs: 5000, resolveTarget: () => never },
    AbortSignal.timeout(20),
  )
  expect(cancelled).toMatchObject({ status: 'CANCELLED', fallback: false })
})

test('callers share an attempt, which ends when the last one has given up', async () => {
  // A start of the underlying recovery leaves its signal and its `end` here, so the length tells
  // how many attempts were begun.
  const attempts: { signal: AbortSignal; end(result: BrowserBootstrapResult): void }[] = []
  const shared = createConcurrentBrowserBootstrap({
    recover: (signal) => new Promise((end) => attempts.push({ signal: signal!, end })),
  })
  const [first, second, third] = [new AbortController(), new AbortController(), new AbortController()]
  const one = shared.recover(first.signal)
  const two = shared.recover(second.signal)
  expect(shared.pendingCount()).toBe(2)
  first.abort()
  expect(await one).toMatchObject({ status: 'CANCELLED', outcome: 'cancelled', attempts: 0 })
  // One caller is left, so the attempt has to go on.
  expect(attempts[0]!.signal.aborted).toBe(false)
  second.abort()
  await two
  expect(attempts[0]!.signal.aborted).toBe(true)
  expect(shared.pendingCount()).toBe(0)

  const ready = { status: 'READY' } as BrowserBootstrapResult
  // The abandoned attempt isn't joined: a second one starts, shared by a caller with a signal and
  // one without.
  const later = [shared.recover(third.signal), shared.recover()]
  expect(attempts).toHaveLength(2)
  attempts[1]!.end(ready)
  expect(await Promise.all(later)).toEqual([ready, ready])
  expect(attempts[1]!.signal.aborted).toBe(false)
  // A caller whose signal aborted beforehand starts nothing, so the count stays at two.
  expect(await shared.recover(first.signal)).toMatchObject({ status: 'CANCELLED' })
  expect(attempts).toHaveLength(2)
})
