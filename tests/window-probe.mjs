import { allWindows } from 'desktop-webview'

/**
 * A plugin that tests put into a profile: it runs what they send inside the host, with the host's
 * context and the main window's page.
 */
export const name = 'window-probe'

export function apply(ctx) {
  // After a restart nobody can talk to it any more.
  if (!process.send) {
    process.stdout.write('started anew\n')
    return ctx.get('appExit')(0)
  }
  const answer = async ({ id, source, args }) => {
    const page = () => allWindows().find((window) => window.page.url.startsWith('http://127.0.0.1'))?.page
    try {
      const value = await new Function(`return (${source})`)()({ ctx, page, windows: allWindows }, ...args)
      process.send({ id, value })
    } catch (error) {
      process.send({ id, error: String(error?.stack ?? error) })
    }
  }
  process.on('message', answer)
  ctx.effect(() => () => process.off('message', answer))
  process.send({ id: 0 })
}
