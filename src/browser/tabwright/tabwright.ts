/*
 * Keeps, between the runs of an outside program, which pages are open, who owns them and what was
 * last read of each. Opening probes the program, starts a session and navigates; a snapshot must
 * follow before anything is clicked, filled or pressed, as those commands need its context and
 * refs. The generation ties the two together: a snapshot counts only while its number equals that
 * of the session. Calls on an open page check its owner before they run a command, and the
 * commands carry a tag of the session, by which closing can kill what still runs.
 */
import { randomUUID } from 'node:crypto'
import { readFile, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { setTimeout as delay } from 'node:timers/promises'
import { PRIVATE_FILE } from '../../common/private-file.ts'
import type { Payload } from './tabwright-answer.ts'
import { askTabwright, observedText, payloadOf, textOf } from './tabwright-answer.ts'
import { TabwrightError, tabwrightCancellation } from './tabwright-error.ts'
import type { TabwrightProbe } from './tabwright-probe.ts'
import { probeTabwright, TabwrightUnavailableError } from './tabwright-probe.ts'
import { createTabwrightRunner, type TabwrightRunner } from './tabwright-runner.ts'
import type { TabwrightSnapshotNode } from './tabwright-snapshot.ts'
import { parseSnapshotText } from './tabwright-snapshot.ts'

export { resolveTabwrightCommand } from './tabwright-command.ts'
export { TabwrightError, type TabwrightRunResult } from './tabwright-error.ts'
export type { TabwrightAvailability, TabwrightProbe } from './tabwright-probe.ts'
export { isTabwrightUnavailable, TabwrightUnavailableError } from './tabwright-probe.ts'
export { createTabwrightRunner, type TabwrightRunner, type TabwrightRunOptions } from './tabwright-runner.ts'
export type { TabwrightSnapshotNode } from './tabwright-snapshot.ts'

/** A page in the user's own browser. Every change makes a new one. */
export interface TabwrightSessionState {
  readonly provider: 'tabwright'
  readonly sessionId: string
  /** The conversation that has opened it. */
  readonly ownerSessionId: string
  readonly browserInstanceId?: string
  /**
   * The same value as `ownerSessionId`, which is the one that access is checked by.
   */
  readonly owner: string
  readonly status: 'ready'
  readonly loading: false
  readonly crashed: false
  /** Rises whenever the page shows something else, and with every snapshot. */
  readonly generation: number
  readonly url: string
  readonly title: string
}

export interface TabwrightSnapshot {
  snapshotId: string
  generation: number
  url: string
  title: string
  nodes: TabwrightSnapshotNode[]
  /**
   * What the nodes were parsed from, with the lines that have no ref.
   */
  text: string
}

export interface TabwrightRuntimeOptions {
  /**
   * Goes before `command`, and is used again after `destroy`.
   */
  runner?: TabwrightRunner
  command?: string
  waitPollMs?: number
}

interface Session {
  state: TabwrightSessionState
  /**
   * Unset as soon as a navigation or a new reading begins, and after a wait that found its text,
   * so that no action uses refs of an earlier page.
   */
  snapshot?: { generation: number; context: string; observation: string; refs: ReadonlySet<string> }
}

const WAIT_POLL_MS = 250
/**
 * Each look starts a program, so shorter pauses are raised to this.
 */
const SHORTEST_WAIT_POLL_MS = 50
/**
 * Holds when the caller sets no limit; a given one is not cut to it.
 */
const LONGEST_WAIT_MS = 30_000

export function createTabwrightRuntime(options: TabwrightRuntimeOptions = {}): TabwrightRuntime {
  return new TabwrightRuntime(options)
}

/**
 * The user's own browser, driven through an outside program that runs once for every command. Each page belongs to
 * the conversation that has opened it.
 */
export class TabwrightRuntime {
  readonly #newRunner: () => TabwrightRunner
  readonly #waitPollMs: number
  readonly #sessions = new Map<string, Session>()
  #runner: TabwrightRunner

  constructor({ runner, command, waitPollMs = WAIT_POLL_MS }: TabwrightRuntimeOptions) {
    this.#newRunner = () => runner ?? createTabwrightRunner(command)
    this.#runner = this.#newRunner()
    this.#waitPollMs = Math.max(waitPollMs, SHORTEST_WAIT_POLL_MS)
  }

  async probe(signal?: AbortSignal): Promise<TabwrightProbe> {
    return await probeTabwright(this.#runner, signal)
  }

  list(): TabwrightSessionState[] {
    return [...this.#sessions.values()].map(({ state }) => state)
  }

  // ---- from the opening to the end

  async open(owner: string, url: string, signal?: AbortSignal, browser?: string): Promise<TabwrightSessionState> {
    // Checked before anything runs, or a session would be started only to be stopped again.
    assertWebAddress(url)
    const probe = await this.probe(signal)
    if (probe.availability !== 'READY') throw new TabwrightUnavailableError(probe)
    const args = ['session', 'start', ...(browser ? ['--browser', browser] : [])]
    const started = await askTabwright(this.#runner, args, { signal, tag: 'tabwright:session' })
    const sessionId = textOf(started.session_id) ?? textOf(started.sessionId)
    if (!sessionId) throw new TabwrightError('Tabwright did not return a session id.', 'TABWRIGHT_INVALID_SESSION')
    // Must come before `navigate`, which looks the session up and raises its generation from 0 to
    // 1.
    this.#sessions.set(sessionId, { state: newState(sessionId, owner, started) })
    try {
      return await this.navigate(sessionId, url, owner, signal)
    } catch (error) {
      // Goes first, so that nobody can use the page while it is being stopped.
      this.#sessions.delete(sessionId)
      // Also when the caller has given up: only this runtime knows of the page.
      await this.#ask(sessionId, ['session', 'stop', sessionId]).catch(() => undefined)
      throw error
    }
  }

  /** Whatever comes of it, the session is gone. */
  async close(sessionId: string, owner: string, signal?: AbortSignal): Promise<void> {
    // Outside of the `try`: otherwise a call by another conversation would remove the session in
    // `finally`.
    this.#owned(sessionId, owner)
    try {
      await this.#ask(sessionId, ['session', 'stop', sessionId], signal)
    } finally {
      this.#sessions.delete(sessionId)
      this.#runner.killFor(tagOf(sessionId))
    }
  }

  /** Closes the pages of a conversation, without waiting for it. */
  closeOwner(owner: string): void {
    for (const { state } of [...this.#sessions.values()])
      if (state.ownerSessionId === owner) this.close(state.sessionId, owner).catch(() => undefined)
  }

  /** Ends everything that runs. The next window finds a new beginning. */
  destroy(): void {
    // No session is told to stop; running commands are killed and the list is emptied. A runner
    // that was passed in comes back as the same one.
    this.#runner.killAll()
    this.#sessions.clear()
    this.#runner = this.#newRunner()
  }

  // ---- what a page shows

  async navigate(sessionId: string, url: string, owner: string, signal?: AbortSignal): Promise<TabwrightSessionState> {
    assertWebAddress(url)
    const session = this.#owned(sessionId, owner)
    // Dropped before the command runs: even if it fails, the page may have changed, and old refs
    // must not be used.
    session.snapshot = undefined
    const payload = await this.#ask(sessionId, ['navigate', '--session', sessionId, url], signal)
    return update(session, payload, session.state.generation + 1)
  }

  async snapshot(sessionId: string, owner: string, signal?: AbortSignal): Promise<TabwrightSnapshot> {
    const session = this.#owned(sessionId, owner)
    session.snapshot = undefined
    const synced = await this.#ask(sessionId, ['cooperate', 'sync', '--session', sessionId], signal)
    const context = textOf(synced.context_id)
    const observation = textOf(synced.observation_id)
    // Clicks, fills and presses send the context, and a press without a ref also the observation,
    // so a reading that lacks either is of no use.
    if (context === undefined || observation === undefined) throw staleSnapshot()
    const seen = observedText(synced.observation)
      ? payloadOf(synced.observation)
      : await this.#ask(sessionId, ['snapshot', '--session', sessionId], signal)
    const text = observedText(seen)
    const nodes = parseSnapshotText(text)
    const generation = session.state.generation + 1
    const { url, title } = session.state
    session.state = { ...session.state, generation, url: textOf(seen.url) ?? url, title: textOf(seen.title) ?? title }
    // The state has just got the same number, which is what `#seen` compares. From 1 both become
    // 2; a navigation then moves the state to 3 and drops this.
    session.snapshot = { generation, context, observation, refs: new Set(nodes.map(({ ref }) => ref)) }
    return {
      snapshotId: `${sessionId}:${generation}`,
      generation,
      url: session.state.url,
      title: session.state.title,
      nodes,
      text,
    }
  }

  /** Settles when the text can be read on the page. */
  async wait(
    sessionId: string,
    text: string,
    timeoutMs: number | undefined,
    owner: string,
    signal?: AbortSignal,
  ): Promise<TabwrightSessionState> {
    // Measured by a clock that doesn't jump when the system time is set. Without a limit it is 30
    // seconds, and a negative one becomes 0, which still allows one look.
    const deadline = performance.now() + Math.max(timeoutMs ?? LONGEST_WAIT_MS, 0)
    for (;;) {
      // Looked up in every round, as the session may have been closed during the pause.
      const session = this.#owned(sessionId, owner)
      const payload = await this.#ask(sessionId, ['observe', '--session', sessionId], signal)
      if (observedText(payload).includes(text)) {
        // Dropping the snapshot is enough to make its refs stale, so the generation stays.
        session.snapshot = undefined
        return update(session, payload, session.state.generation)
      }
      const left = deadline - performance.now()
      if (left <= 0) throw new TabwrightError(`Timed out waiting for visible text: ${text}`, 'BROWSER_WAIT_TIMEOUT')
      // Cut to what is left: with 250 ms between looks and 100 left, the pause is 100. The timer
      // doesn't keep the process alive, and an abort ends it early with the error used for
      // cancelling.
      await delay(Math.max(Math.min(this.#waitPollMs, left), 1), undefined, { signal, ref: false }).catch(() => {
        throw tabwrightCancellation()
      })
    }
  }

  /** A PNG in base64. */
  async screenshot(sessionId: string, owner: string, signal?: AbortSignal): Promise<string> {
    this.#owned(sessionId, owner)
    const file = path.join(tmpdir(), `kvr-tabwright-${randomUUID()}.png`)
    try {
      // The tool would let every user of the machine read what the user's browser shows.
      await writeFile(file, '', { mode: PRIVATE_FILE, flag: 'wx' })
      const payload = await this.#ask(sessionId, ['screenshot', '--session', sessionId, '--out', file], signal)
      // An answer without a path counts as the wanted file; another path is refused before
      // anything is read.
      if (!isTabwrightScreenshotPath(textOf(payload.path) ?? file, file))
        throw new TabwrightError(
          'Tabwright returned an unexpected screenshot path.',
          'TABWRIGHT_INVALID_SCREENSHOT_PATH',
        )
      const image = await readFile(file)
      if (!image.length)
        throw new TabwrightError('Tabwright returned an empty screenshot.', 'TABWRIGHT_EMPTY_SCREENSHOT')
      return image.toString('base64')
    } finally {
      await rm(file, { force: true }).catch(() => undefined)
    }
  }

  // ---- what is done to a page

  async click(sessionId: string, ref: string, owner: string, signal?: AbortSignal): Promise<void> {
    // Acting leaves the snapshot and the generation alone, so several actions can follow one
    // reading.
    const { context } = this.#seen(sessionId, owner, ref)
    await this.#ask(sessionId, ['click', '--session', sessionId, '--context', context, ref], signal)
  }

  async fill(sessionId: string, ref: string, value: string, owner: string, signal?: AbortSignal): Promise<void> {
    const { context } = this.#seen(sessionId, owner, ref)
    const args = ['fill', '--session', sessionId, '--context', context, '--value', value, ref]
    await this.#ask(sessionId, args, signal)
  }

  async press(
    sessionId: string,
    key: string,
    ref: string | undefined,
    owner: string,
    signal?: AbortSignal,
  ): Promise<void> {
    const { context, observation } = this.#seen(sessionId, owner, ref)
    // Without an element to name, the key goes with the observation of the last reading.
    const target = ref ? ['--ref', ref] : ['--observation', observation]
    await this.#ask(sessionId, ['press', '--session', sessionId, '--context', context, ...target, key], signal)
  }

  async #ask(sessionId: string, args: string[], signal?: AbortSignal): Promise<Payload> {
    return await askTabwright(this.#runner, args, { signal, tag: tagOf(sessionId) })
  }

  #owned(sessionId: string, owner: string): Session {
    const session = this.#sessions.get(sessionId)
    if (!session) throw new TabwrightError(`Unknown Tabwright session: ${sessionId}`, 'BROWSER_SESSION_NOT_FOUND')
    if (session.state.ownerSessionId !== owner)
      throw new TabwrightError('Browser session belongs to another conversation.', 'BROWSER_SESSION_FORBIDDEN')
    return session
  }

  /** What a ref means is known only as long as the page is as it was read. */
  #seen(sessionId: string, owner: string, ref?: string): NonNullable<Session['snapshot']> {
    const { state, snapshot } = this.#owned(sessionId, owner)
    // Without a snapshot the left side is `undefined`, which equals no generation, so one
    // comparison covers both cases.
    if (snapshot?.generation !== state.generation || (ref && !snapshot.refs.has(ref))) throw staleSnapshot()
    return snapshot
  }
}

/** Whether the picture is where it was wanted, however the tool writes the path. */
export function isTabwrightScreenshotPath(candidate: string, expected: string): boolean {
  // `/tmp/./a.png` equals `/tmp/a.png`; links are not followed and relative paths not completed.
  return path.normalize(candidate) === path.normalize(expected)
}

function newState(sessionId: string, owner: string, payload: Payload): TabwrightSessionState {
  const fixed = { provider: 'tabwright', status: 'ready', loading: false, crashed: false } as const
  return changed({ ...fixed, sessionId, ownerSessionId: owner, owner, generation: 0, url: '', title: '' }, payload, 0)
}

/**
 * Puts a new object in place, so states handed out before keep their values.
 */
function update(session: Session, payload: Payload, generation: number): TabwrightSessionState {
  session.state = changed(session.state, payload, generation)
  return session.state
}

/**
 * What the payload doesn't name stays as it was; an instance id is spread in only if there is one,
 * or `undefined` would replace the old. `url` goes before `final_url`.
 */
function changed(state: TabwrightSessionState, payload: Payload, generation: number): TabwrightSessionState {
  const browserInstanceId = textOf(payload.browser_instance_id)
  return {
    ...state,
    ...(browserInstanceId !== undefined && { browserInstanceId }),
    generation,
    url: textOf(payload.url) ?? textOf(payload.final_url) ?? state.url,
    title: textOf(payload.title) ?? state.title,
  }
}

/**
 * An address that can't be read gives an empty protocol and is refused like `file:`.
 */
function assertWebAddress(url: string): void {
  if (!['http:', 'https:'].includes(URL.parse(url.trim())?.protocol ?? ''))
    throw new TabwrightError('Tabwright only accepts HTTP(S) URLs.', 'BROWSER_INVALID_URL')
}

function staleSnapshot(): TabwrightError {
  return new TabwrightError(
    'The browser snapshot is stale or does not belong to this session.',
    'BROWSER_STALE_SNAPSHOT',
  )
}

function tagOf(sessionId: string): string {
  return `tabwright:${sessionId}`
}
