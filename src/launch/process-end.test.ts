import { EventEmitter } from 'node:events'
import { expect, test, vi } from 'vitest'
import { createDesktopExitCoordinator, createDesktopShutdown } from './process-end.ts'
import { installFatalRecoveryEvents, installShutdownRequests } from './process-events.ts'

test.each([
  {
    name: 'a clean restart',
    code: 0,
    relaunch: true,
    updater: false,
    seen: ['before', 'prepare 0 relaunch', 'relaunch', 'exit 0'],
  },
  {
    name: 'a restart in spite of a host that did not stop',
    code: 1,
    relaunch: true,
    updater: false,
    seen: ['before', 'prepare 0 relaunch', 'relaunch', 'exit 0'],
  },
  {
    name: 'a failed start that another one follows',
    code: 0,
    relaunch: true,
    relaunchCode: 1,
    updater: false,
    seen: ['before', 'prepare 1 relaunch', 'relaunch', 'exit 1'],
  },
  {
    name: 'a restart that was taken back',
    code: 143,
    relaunch: true,
    withdrawn: true,
    updater: false,
    seen: ['before', 'prepare 143', 'exit 143'],
  },
  { name: 'the updater owns the exit', code: 0, relaunch: false, updater: true, seen: ['before', 'prepare 0'] },
  {
    name: 'an updater that fails',
    code: 0,
    relaunch: false,
    updater: new Error('no'),
    seen: ['before', 'prepare 0', 'exit 0'],
  },
])('$name', async ({ code, relaunch, relaunchCode, withdrawn, updater, seen }) => {
  const steps: string[] = []
  const coordinator = createDesktopExitCoordinator(
    {
      prepareToQuit: async (value, options) => {
        steps.push(`prepare ${value}${options?.relaunch ? ' relaunch' : ''}`)
        if (updater instanceof Error) throw updater
        return updater
      },
      relaunch: () => steps.push('relaunch'),
      exit: (value) => steps.push(`exit ${value}`),
    },
    () => steps.push('before'),
  )
  if (relaunch) coordinator.requestRelaunch(relaunchCode)
  if (withdrawn) coordinator.withdrawRelaunch()
  await coordinator.finish(code)
  expect(steps).toEqual(seen)
})

test.each([
  { name: 'a disposal that ends in time', dispose: () => Promise.resolve(), code: 0, exit: 0 },
  { name: 'a disposal that fails', dispose: () => Promise.reject(new Error('no')), code: 0, exit: 1 },
  {
    name: 'a disposal that fails after a signal',
    dispose: () => Promise.reject(new Error('no')),
    code: 143,
    exit: 143,
  },
  { name: 'a disposal that hangs', dispose: () => new Promise<void>(() => undefined), code: 0, exit: 1 },
])('$name ends with $exit', async ({ dispose, code, exit }) => {
  const exited = Promise.withResolvers<number>()
  void createDesktopShutdown(dispose, exited.resolve, 20).request(code)
  expect(await exited.promise).toBe(exit)
})

test('a second request ends at once, and the disposal no longer decides', async () => {
  const exit = vi.fn()
  const disposal = Promise.withResolvers<void>()
  const shutdown = createDesktopShutdown(() => disposal.promise, exit)
  const first = shutdown.request(0)
  expect(shutdown.request(130)).toBe(first)
  disposal.resolve()
  await first
  expect(exit.mock.calls).toEqual([[130]])
})

test('signals ask for their codes until removed, the quit event only if the user agrees', async () => {
  let agrees = true
  const signals = new EventEmitter()
  const app = new EventEmitter()
  const codes: number[] = []
  const remove = installShutdownRequests(
    signals,
    {
      on: (event, listener) => {
        app.on(event, listener)
        return () => void app.off(event, listener)
      },
    },
    (code) => codes.push(code),
    async () => agrees,
  )
  const cancel = vi.fn()
  signals.emit('SIGINT')
  signals.emit('SIGTERM')
  signals.emit('SIGHUP')
  signals.emit('SIGHUP')
  app.emit('beforeQuit', { cancel })
  await Promise.resolve()
  agrees = false
  app.emit('beforeQuit', { cancel })
  await Promise.resolve()
  remove()
  expect(codes).toEqual([130, 143, 129, 0])
  expect(cancel).toHaveBeenCalledTimes(2)
  expect([signals.eventNames(), app.eventNames()]).toEqual([[], []])
})

test('the first fatal error leads to recovery once the host has stopped; later ones are only logged', async () => {
  const source = new EventEmitter()
  const lines: string[] = []
  const capture = vi.fn()
  const recover = vi.fn(async (_detail: string, hostStopped: boolean) => (hostStopped ? 'restart' : 'quit'))
  const finished = Promise.withResolvers<string>()
  const remove = installFatalRecoveryEvents(source as unknown as NodeJS.Process, {
    logger: { error: (text) => lines.push(text) },
    capture,
    stopHost: async () => true,
    recover,
    finish: finished.resolve,
  })
  const first = new Error('first')
  source.emit('uncaughtException', first)
  source.emit('unhandledRejection', new Error('second'))
  expect(await finished.promise).toBe('restart')
  expect(capture.mock.calls).toEqual([[first, 'uncaughtException']])
  expect(recover).toHaveBeenCalledOnce()
  expect(recover.mock.calls[0]![0]).toMatch(/^kvr-plugin-desktop: Error: first\n[\s\S]*\S$/)
  expect(lines.join('\n')).toContain('Error: second')
  remove()
  expect(source.eventNames()).toEqual([])
})
