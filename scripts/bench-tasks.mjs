// What a change of one task costs among many, measured by the bench.

/** Milliseconds for a change of one task, and for how long the host stands still. Runs inside the application. */
export async function measureTaskChange({ ctx }, count) {
  const { monitorEventLoopDelay } = process.getBuiltinModule('node:perf_hooks')
  const time = '2027-01-01T00:00:00.000Z'
  const task = (index) => ({
    id: `auto_${index}`,
    revision: 1,
    title: `Task ${index}`,
    instruction: `Compare the prices of our ${index} products with those of last week, and tell me what has changed.`,
    target: { mode: 'new_chat', workspacePath: '/', model: { provider: 'p', model: 'm' } },
    schedule: {
      kind: 'weekdays',
      interval: 1,
      weekdays: [],
      dayOfMonth: 1,
      time: '09:00',
      timezone: 'Asia/Shanghai',
      anchorAt: time,
    },
    notification: 'all',
    enabled: false,
    creationMode: 'manual',
    nextRunAt: null,
    createdAt: time,
    updatedAt: time,
    archivedAt: null,
  })
  const definitions = Array.from({ length: count }, (_, index) => task(index))
  await ctx.settings.update('desktop-shell', { automations: { definitions, runs: [] } })
  const changes = []
  const delay = monitorEventLoopDelay({ resolution: 1 })
  for (let index = 0; index < 12; index += 1) {
    // The first ones make ready what the others use again.
    if (index === 2) delay.enable()
    const began = performance.now()
    await ctx.desktopAutomations.update(`auto_${(index * 7) % count}`, { title: `Changed ${index}` })
    changes.push(performance.now() - began)
    await new Promise((resolve) => setTimeout(resolve, 20))
  }
  delay.disable()
  const [median] = changes
    .slice(2)
    .sort((one, other) => one - other)
    .slice(5)
  return { ms: Math.round(median), pause: Math.round(delay.max / 1e6) }
}
