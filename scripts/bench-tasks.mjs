// What a change of one task costs among many, measured by the bench.

/** Milliseconds for a change of one task among few and among many. Runs inside the application. */
export async function measureTaskChange({ ctx }) {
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
  const changeAmong = async (count) => {
    const definitions = Array.from({ length: count }, (_, index) => task(index))
    await ctx.settings.update('desktop-shell', { automations: { definitions, runs: [] } })
    const changes = []
    for (let index = 0; index < 21; index += 1) {
      const began = performance.now()
      await ctx.desktopAutomations.update(`auto_${(index * 7) % count}`, { title: `Changed ${index}` })
      changes.push(performance.now() - began)
      await new Promise((resolve) => setTimeout(resolve, 20))
    }
    return Math.round(changes.sort((one, other) => one - other)[10])
  }
  return { few: await changeAmong(10), many: await changeAmong(1000) }
}
