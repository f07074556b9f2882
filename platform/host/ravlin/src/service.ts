import type { Awaitable, Context } from './context.ts'

const start: unique symbol = Symbol.for('ravlin.service.start') as never
const stop: unique symbol = Symbol.for('ravlin.service.stop') as never

/**
 * Base of services that are loaded as plugins. A subclass registers itself under its name when it is
 * constructed; with a `[Service.start]` step it is offered only once that step has finished.
 */
export abstract class Service {
  static readonly start: typeof start = start
  static readonly stop: typeof stop = stop

  protected readonly ctx: Context

  constructor(ctx: Context, name: string) {
    this.ctx = ctx
    ctx.fiber.offer(this, name)
  }

  [start]?(): Awaitable<void>

  /** A failure here says that something still runs; disposing again tries again. */
  [stop]?(): Awaitable<void>
}
