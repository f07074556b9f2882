/*
 * Runs plugins, services, events, logging and configuration through a real Context, with no part
 * of the host replaced. Each test builds its own root, so only the stateless parser below is
 * shared. Plugins push to an array as they start and stop, and comparing that array checks order
 * as well as occurrence. Awaiting a fiber or a release lets its work end before the next check; a
 * check without an await looks at what has happened synchronously.
 */
import { expect, test, vi } from 'vitest'
import { Context, defineConfig, FiberState, live, Service } from './index.ts'

const text = { parse: (value: unknown) => String(value ?? 'none') }

test('a plugin runs while all its services are there, and is undone in reverse order', async () => {
  const root = new Context()
  const seen: string[] = []
  const fiber = root.load({
    name: 'user',
    inject: ['a', 'b'],
    apply(ctx) {
      seen.push(`start ${ctx.get('a')}${ctx.get('b')}`)
      ctx.effect(() => () => void seen.push('undo first'), 'first')
      ctx.effect(async () => async () => void seen.push('undo second'), 'second')
    },
  })
  const a = root.provide('a', 1)
  expect(fiber.state).toBe(FiberState.pending)
  root.provide('b', 2)
  // Providing the last missing service runs the load up to its first await, so apply has already
  // been called when provide returns.
  expect(seen).toEqual(['start 12'])
  await a()
  await fiber.await()
  expect(seen).toEqual(['start 12', 'undo second', 'undo first'])
  root.provide('a', 3)
  await fiber.await()
  // Only a was replaced; b kept its 2 throughout, hence 32.
  expect(seen.at(-1)).toBe('start 32')
})

test('a service with a start step is offered once it has started, and stops with its host', async () => {
  const root = new Context()
  const seen: string[] = []
  let failing = true
  class Server extends Service {
    constructor(ctx: Context) {
      super(ctx, 'server')
    }
    override async [Service.start]() {
      // Ends the start step in a later turn, which leaves a gap where the service is constructed
      // but not yet offered.
      await new Promise(setImmediate)
      seen.push('started')
    }
    override [Service.stop]() {
      if (failing) throw new Error('still running')
      seen.push('stopped')
    }
  }
  root.inject(['server'], () => void seen.push('used'))
  const loading = root.plugin(Server)
  expect(root.get('server')).toBeUndefined()
  await loading
  expect(seen).toEqual(['started', 'used'])

  const errors = vi.spyOn(console, 'error').mockImplementation(() => undefined)
  // The failed stop rejects the plugin's own disposal, which root holds as vital, so root rejects
  // too. Both keep the entry that failed, and the second dispose runs stop again from there.
  await expect(root.fiber.dispose()).rejects.toThrow('did not stop')
  failing = false
  await root.fiber.dispose()
  errors.mockRestore()
  expect(seen.at(-1)).toBe('stopped')
  expect(root.fiber.state).toBe(FiberState.disposed)
})

test('a service stays until its users have stopped, whoever began', async () => {
  const root = new Context()
  const seen: string[] = []
  root.provide('store', { write: (text: string) => void seen.push(text) })
  root.load({
    inject: ['store'],
    apply: (ctx: Context) => {
      ctx.provide('session', {})
      ctx.effect(() => async () => {
        // Makes this release span a turn, so the store has to outlast an asynchronous user and not
        // just a synchronous one.
        await new Promise(setImmediate)
        ctx.get('store').write('last words')
      })
    },
  })
  root.load({
    inject: ['session', 'store'],
    apply: (ctx: Context) => void ctx.effect(() => () => ctx.get('store').write('first')),
  })
  root.effect(() => () => void seen.push('root effect'))
  await root.fiber.dispose()
  // Root releases the newest first: its own effect, then the second plugin, then the first, and
  // the store they write to last.
  expect(seen).toEqual(['root effect', 'first', 'last words'])
})

test('the next service of a name takes over once the users of the first have stopped', async () => {
  const root = new Context()
  const seen: string[] = []
  const stopping = Promise.withResolvers<void>()
  const first = root.provide('store', 'first')
  const user = root.load({
    inject: ['store'],
    apply(ctx: Context) {
      seen.push(`uses ${ctx.get('store')}`)
      ctx.effect(() => async () => {
        await stopping.promise
        seen.push(`leaves ${ctx.get('store')}`)
      })
    },
  })
  await user.await()
  // Not awaited here, because it cannot settle before the user's release does, and that waits for
  // the promise resolved below.
  const gone = first()
  root.provide('store', 'second')
  // One successor may already wait while the first is on its way out; a further one is refused.
  expect(() => root.provide('store', 'third')).toThrow('already provided')
  stopping.resolve()
  await gone
  await user.await()
  expect(seen).toEqual(['uses first', 'leaves first', 'uses second'])
})

test('what a plugin brings after its end is undone', async () => {
  const root = new Context()
  const contexts: Context[] = []
  const plugin = await root.plugin((ctx: Context) => void contexts.push(ctx))
  await plugin.dispose()
  const late = contexts[0]!
  const heard = vi.fn()
  const released = vi.fn()
  expect(() => late.on('event', heard)).toThrow('has ended')
  expect(() => late.effect(() => released)).toThrow('has ended')
  expect(() => late.provide('late', 1)).toThrow('has ended')
  expect(() => late.plugin({ apply: heard })).toThrow('has ended')
  root.emit('event')
  await Promise.resolve()
  expect(heard).not.toHaveBeenCalled()
  // The fiber releases what it refuses before it throws, so the disposer has run although the
  // caller never got a handle to it.
  expect(released).toHaveBeenCalledOnce()
  expect(root.get('late')).toBeUndefined()
})

test('nobody meets a service before its constructor has returned', async () => {
  const root = new Context()
  const seen: unknown[] = []
  class Named extends Service {
    /**
     * Class fields are set only after super() returns, yet the base constructor is what calls
     * offer. A waiter told from inside that call would read undefined here instead of 1.
     */
    readonly value = 1
    constructor(ctx: Context, config: { name: string }) {
      super(ctx, config.name)
    }
  }
  for (const name of ['loaded', 'made']) root.inject([name], (ctx) => void seen.push(ctx.get(name).value))
  await root.plugin(Named, { name: 'loaded' })
  new Named(root, { name: 'made' })
  // A service made by hand can be looked up at once, while those waiting for it are told a
  // microtask later.
  expect(root.get('made')).toBeDefined()
  await Promise.resolve()
  expect(seen).toEqual([1, 1])
})

test('a failing release or plugin is logged and stops nothing else', async () => {
  const root = new Context()
  const records: string[] = []
  root.logger.exporter({
    export: (record) => {
      records.push(String(record.content[0]))
      // The hub catches this and reports it on console.error, which is why the console is silenced
      // below; the record was pushed before the throw.
      throw new Error('disk full')
    },
  })
  const errors = vi.spyOn(console, 'error').mockImplementation(() => undefined)
  const released = vi.fn()
  root.effect(() => released, 'good')
  root.effect(() => () => Promise.reject(new Error('no')), 'bad')
  root.effect(() => Promise.reject(new Error('never ready')), 'late')
  await expect(root.plugin({ name: 'broken', apply: () => Promise.reject(new Error('broken')) })).rejects.toThrow(
    'broken',
  )
  // Resolves despite the bad release, since effects are not vital. That one is released first, and
  // the good one still gets its turn.
  await root.fiber.dispose()
  errors.mockRestore()
  expect(released).toHaveBeenCalledOnce()
  expect(records).toEqual(['late:', 'broken:', 'bad: release failed:'])
})

test('live fields follow a new configuration, fixed ones load the plugin anew', async () => {
  const root = new Context()
  const values: string[] = []
  const Config = defineConfig({ live: live(text), fixed: text })
  const fiber = root.load({
    Config,
    apply(ctx: Context, config: { live: { get(): string }; fixed: string }) {
      values.push(`${config.live.get()} ${config.fixed}`)
      ctx.on('read', () => config.live.get())
    },
  })
  await fiber.update({ live: 'x' })
  // The listener reads the live value at each call, so it answers x although apply has not run
  // again.
  expect(root.bail('read')).toBe('x')
  expect(values).toEqual(['none none'])
  await fiber.update({ live: 'x', fixed: 'y' })
  expect(values).toEqual(['none none', 'x y'])

  root.on('internal/config', (_instance, next) => ({ ...(next() as object), live: 'forced' }))
  // Only the live field differs from what the plugin has, which would be followed in place;
  // forcing skips that and calls apply again.
  await fiber.update({ live: 'x', fixed: 'y' }, true)
  expect(values.at(-1)).toBe('forced y')
})

test('a refused configuration leaves the plugin with its own, also when it loads again', async () => {
  const root = new Context()
  const even = {
    parse(value: unknown) {
      if (Number(value) % 2) throw new Error('odd')
      return value
    },
  }
  const seen: unknown[] = []
  const load = {
    inject: ['a'],
    Config: defineConfig({ n: live(even) }),
    apply: (_: Context, { n }: any) => seen.push(n.get()),
  }
  const fiber = root.load(load, { n: 2 })
  const release = root.provide('a', 1)
  await fiber.await()
  // Parsing 3 throws while the plugin is running, so update puts the former { n: 2 } back. The
  // reload below reads that one; had 3 stayed, the plugin would fail to load.
  await expect(fiber.update({ n: 3 })).rejects.toThrow('odd')
  await release()
  root.provide('a', 2)
  await fiber.await()
  expect(seen).toEqual([2, 2])
})

test('events stay in their scope unless a listener is global; waterfalls pass on', () => {
  const root = new Context()
  const agent = root.isolate('agent')
  const heard: string[] = []
  root.on('step', () => void heard.push('root'))
  root.on('step', () => void heard.push('global'), { global: true })
  agent.on('step', () => void heard.push('agent'))
  agent.emit('step')
  // The first listener belongs to root's scope and is skipped; the other two keep the order in
  // which they were added.
  expect(heard).toEqual(['global', 'agent'])

  root.on('ask', (value: number, next: () => number) => value + next())
  root.on('ask', (_value: number, next: () => number) => 10 * next(), { prepend: true })
  // The prepended listener is outermost: 10 * (1 + 2) = 30. In order of registration it would be 1
  // + 10 * 2 = 21.
  expect(root.waterfall('ask', 1, () => 2)).toBe(30)
})

test('a derived context differs only in the given members', async () => {
  const root = new Context()
  root.provide('remote', { feedback: 'host', other: 'host' })
  // The given object replaces root's remote as a whole and is not merged with it, so other is
  // absent from what the plugin sees.
  const derived = root.extend({ remote: { feedback: 'desktop' } })
  expect([root.get('remote.feedback'), derived.get('remote.feedback')]).toEqual(['host', 'desktop'])
  await derived.plugin({
    inject: ['remote.feedback'],
    apply: (ctx: Context) => expect(ctx.get('remote')).toEqual({ feedback: 'desktop' }),
  })
})
