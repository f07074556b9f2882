/**
 * Keeps a page silent until it may be heard, and whenever it may not. Runs in the page's own world of every frame: it
 * may use nothing but its argument and what a page offers. The main process finds it there by the name.
 */
export function keepSilent(name: string) {
  let silent = true
  const players = new Set<WeakRef<HTMLMediaElement>>()
  const silenced = new WeakSet<HTMLMediaElement>()
  const outputs = new Set<WeakRef<AudioContext>>()

  const hush = (player: HTMLMediaElement) => {
    if (!silent || player.muted) return
    silenced.add(player)
    player.muted = true
  }
  const know = (player: HTMLMediaElement) => {
    if (![...players].some((known) => known.deref() === player)) players.add(new WeakRef(player))
    hush(player)
  }
  const connect = (output: any) => {
    // Only pages that came by a safe way can choose where their sound goes.
    const change = output.setSinkId
      ? output.setSinkId(silent ? { type: 'none' } : '')
      : silent
        ? output.suspend()
        : output.resume()
    change.catch(() => undefined)
  }

  const { play } = HTMLMediaElement.prototype
  HTMLMediaElement.prototype.play = function () {
    // The browser decides first whether it may begin: what is muted always may.
    const started = play.call(this)
    know(this)
    return started
  }
  for (const event of ['play', 'volumechange'])
    addEventListener(event, ({ target }) => target instanceof HTMLMediaElement && know(target), true)
  globalThis.AudioContext = new Proxy(AudioContext, {
    construct(context, values, type) {
      const output = Reflect.construct(context, values, type)
      outputs.add(new WeakRef(output))
      connect(output)
      return output
    },
  })

  Object.defineProperty(globalThis, name, {
    value: (isSilent: boolean) => {
      silent = isSilent
      for (const known of players) {
        const player = known.deref()
        if (!player) players.delete(known)
        else if (silent) hush(player)
        else if (silenced.delete(player)) player.muted = false
      }
      for (const known of outputs) {
        const output = known.deref()
        if (output) connect(output)
        else outputs.delete(known)
      }
    },
  })
}
