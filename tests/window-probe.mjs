/**
 * Runs what tests send inside the main process: with the host's context and the main window's page, as this is also
 * a plugin that they put into every profile; and before there is a host, or when it has gone.
 */
export const name = 'window-probe'

let host

// After a restart no test is connected to it any more.
if (process.send) {
  process.on('message', async ({ id, source, args }) => {
    try {
      // Not earlier: the program decides what it loads first.
      const { allWindows: windows } = await import('desktop-webview')
      const page = () => windows().find((window) => window.page.url.startsWith('http://127.0.0.1'))?.page
      const value = await new Function(`return (${source})`)()({ ctx: host, page, windows }, ...args)
      process.send({ id, value })
    } catch (error) {
      process.send({ id, error: String(error?.stack ?? error) })
    }
  })
  // The launcher ends when its desktop has.
  process.channel.unref()
}

export function apply(ctx) {
  if (!process.send) {
    process.stdout.write('started anew\n')
    return ctx.get('appExit')(0)
  }
  host = ctx
  process.send({ id: 0 })
}
