/*
 * Runs the recorder against real files in test folders, with a clock that the tests move by hand.
 * Each test drives the recorder through a start and then reads the file back, or the lines it
 * keeps in memory. The failure cases check that a lost trace costs one logged line and that
 * foreign files stay untouched.
 */
import { linkSync, readFileSync, statSync, symlinkSync, writeFileSync } from 'node:fs'
import path from 'node:path'
import { expect, test } from 'vitest'
import { testFolder } from '../common/test-folder.ts'
import { createDesktopLifecycleRecorder, desktopLifecycleEvidencePath } from './lifecycle-recorder.ts'

function start(userDataDir = testFolder(), appVersion = '1.2.3') {
  // Wall time and elapsed time move together: raising elapsed shifts the timestamps and the
  // durations by the same amount.
  const clock = { now: Date.UTC(2026, 0, 2, 3, 4, 5, 678), elapsed: 0 }
  const lines: string[] = []
  const recorder = createDesktopLifecycleRecorder({
    userDataDir,
    appVersion,
    platform: 'linux',
    arch: 'x64',
    logger: { error: (text) => lines.push(text) },
    now: () => clock.now + clock.elapsed,
    monotonicNow: () => clock.elapsed,
  })
  const file = desktopLifecycleEvidencePath(userDataDir)
  const events = () =>
    readFileSync(file, 'utf8')
      .trimEnd()
      .split('\n')
      .map((line) => JSON.parse(line))
  // Shortens each event to its name, stage, duration and detail values; absent ones are filtered
  // out, but a duration of 0 stays.
  const told = () =>
    events().map(({ eventName, stageId, durationMs, details }) =>
      [eventName, stageId, durationMs, ...Object.values(details)].filter((value) => value !== undefined).join(' '),
    )
  return { clock, lines, recorder, file, events, told, userDataDir }
}

const HEALTHY = { status: 'healthy' } as const

test('a healthy start reads stage by stage, and nothing follows its end', () => {
  const { clock, lines, recorder, file, events, told } = start()
  recorder.startStartup('runtime-ready')
  // Ignored, because a stage is already open; only a transition can change it.
  recorder.startStartup('host-boot')
  clock.elapsed = 12.34567
  recorder.transitionStartupStage('renderer-startup')
  // Naming the current stage again neither closes nor restarts it, so its duration still counts
  // from 12.34567.
  recorder.transitionStartupStage('renderer-startup')
  recorder.startRendererBoot()
  clock.elapsed = 100
  recorder.finishRendererBoot(HEALTHY)
  // The page has already reported, so this late timeout leaves no event.
  recorder.failRendererBootIfPending('renderer-timeout')
  recorder.transitionStartupStage('health-commit')
  recorder.completeStartup('health-commit', HEALTHY)
  // The run is settled by now; neither this failure nor the transition after it is written.
  recorder.failStartup('health-commit', 'startup-failed')
  recorder.transitionStartupStage('host-boot')
  expect(told()).toEqual([
    'startup.run.started 1.2.3 linux x64',
    'startup.stage.started runtime-ready',
    'startup.stage.completed runtime-ready 12.346',
    'startup.stage.started renderer-startup',
    'renderer.boot.started',
    'renderer.boot.completed 87.654 healthy',
    'startup.stage.completed renderer-startup 87.654',
    'startup.stage.started health-commit',
    'startup.stage.completed health-commit 0',
    'startup.run.completed 100 health-commit healthy',
  ])
  // The third event completes a stage, so it carries both optional members, the duration and the
  // stage id, and shows the full order.
  expect(Object.keys(events()[2])).toEqual([
    'schemaVersion',
    'timestamp',
    'monotonicMs',
    'durationMs',
    'runId',
    'operationId',
    'eventName',
    'stageId',
    'details',
  ])
  expect(lines).toEqual([])
  // Windows does not keep these permission bits, so the check is left to the other platforms.
  if (process.platform !== 'win32') expect(statSync(file).mode & 0o777).toBe(0o600)
})

test('a failed page is told with the plugins that did not start, a silent one without', () => {
  const failed = start()
  failed.recorder.startStartup('renderer-startup')
  failed.recorder.startRendererBoot()
  // Twenty valid ids and one invalid: the count tells all 21, while the list drops the invalid one
  // and stops at 16.
  const plugins = [...Array.from({ length: 20 }, (_, index) => `@a/plugin-${index}`), 'Not An Id']
  failed.recorder.finishRendererBoot({ status: 'failed', plugins })
  failed.recorder.failStartup('renderer-startup', 'renderer-failed')
  expect(failed.events().at(-3).details).toEqual({
    rendererStatus: 'failed',
    failureReason: 'renderer-failed',
    pluginCount: 21,
    pluginIds: plugins.slice(0, 16),
  })
  expect(failed.told().slice(-2)).toEqual([
    'startup.stage.failed renderer-startup 0',
    'startup.run.failed 0 renderer-startup renderer-failed',
  ])

  const silent = start()
  // Nothing is pending before the boot has started, so this first call records nothing.
  silent.recorder.failRendererBootIfPending('renderer-timeout')
  silent.recorder.startRendererBoot()
  silent.recorder.failRendererBootIfPending('renderer-timeout')
  expect(silent.told().slice(1)).toEqual(['renderer.boot.started', 'renderer.boot.timeout 0 timeout renderer-timeout'])
})

test('the newest events are told in short lines, the last one however old it is', () => {
  const { clock, recorder } = start()
  recorder.startStartup('runtime-ready')
  // Just over the minute that incident lines reach back, so the start of runtime-ready at 0 falls
  // out and the two events at 61000.25 remain.
  clock.elapsed = 61_000.25
  recorder.transitionStartupStage('host-boot')
  expect(recorder.incidentLogs(clock.now + clock.elapsed)).toEqual([
    '2026-01-02T03:05:06.678Z [startup] startup.stage.completed runtime-ready 61000.25ms',
    '2026-01-02T03:05:06.678Z [startup] startup.stage.started host-boot',
  ])
  // Now both events are too old, and only the newest is told regardless.
  expect(recorder.incidentLogs(clock.now + 10 * clock.elapsed)).toHaveLength(1)
})

test('a run leaves the file alone that another one has begun', () => {
  const first = start()
  first.recorder.startStartup('runtime-ready')
  const second = start(first.userDataDir)
  // The first recorder finds another first line in the file, logs once and gives up its evidence,
  // so the next transition logs nothing more.
  first.recorder.transitionStartupStage('host-boot')
  first.recorder.transitionStartupStage('renderer-startup')
  expect(second.told()).toEqual(['startup.run.started 1.2.3 linux x64'])
  expect(first.lines).toEqual(['kvr-plugin-desktop: failed to persist lifecycle evidence'])
  // Memory goes on without the file: two started and completed stages and a third started one make
  // five events.
  expect(first.recorder.incidentLogs(0)).toHaveLength(5)
})

test('what stands in the way of the file stays as it is', () => {
  // A symbolic link is no regular file, and a hard link raises the link count to two; both are
  // refused before anything is removed or written.
  for (const link of [symlinkSync, linkSync]) {
    const userData = testFolder({ mine: 'mine', 'lifecycle-events/other': '' })
    link(path.join(userData, 'mine'), desktopLifecycleEvidencePath(userData))
    const { recorder, lines } = start(userData)
    recorder.startStartup('runtime-ready')
    expect(readFileSync(path.join(userData, 'mine'), 'utf8')).toBe('mine')
    expect(lines).toEqual(['kvr-plugin-desktop: failed to persist lifecycle evidence'])
  }
  // The event is checked before the file is opened, within the same attempt, so one message is all
  // that comes of it.
  const { lines } = start(testFolder({ 'lifecycle-events': 'a file' }), 'two\nlines')
  expect(lines).toHaveLength(1)
})

test('a full file keeps its first line and the newest ones, whole', () => {
  const { recorder, file, lines } = start()
  const first = readFileSync(file, 'utf8')
  // Appends 300,000 bytes to the same file, more than the 262,144 allowed, and leaves its first
  // line in place so that the recorder still takes it for its own.
  writeFileSync(file, `${'x'.repeat(999)}\n`.repeat(300), { flag: 'a' })
  recorder.startStartup('runtime-ready')
  const [kept, ...rest] = readFileSync(file, 'utf8').trimEnd().split('\n')
  expect(`${kept}\n`).toBe(first)
  expect(JSON.parse(rest.pop()!).eventName).toBe('startup.stage.started')
  // A line cut in half by the trimming would show up here as a second, shorter value.
  expect(new Set(rest)).toEqual(new Set(['x'.repeat(999)]))
  expect(statSync(file).size).toBeLessThanOrEqual(256 * 1024)
  // Trimming gives up at most one line of 1000 bytes beyond what has to go, so the file stays
  // nearly full.
  expect(statSync(file).size).toBeGreaterThan(250 * 1024)
  expect(lines).toEqual([])
})
