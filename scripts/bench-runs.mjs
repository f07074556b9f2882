// What a new conversation costs a host that has many, as after weeks of tasks; measured by the bench.

/** Milliseconds of the processor, and for how long the host stands still. Runs inside the application. */
export async function measureNewConversation({ ctx }) {
  const { monitorEventLoopDelay } = process.getBuiltinModule('node:perf_hooks')
  const pause = (ms) => new Promise((resolve) => setTimeout(resolve, ms))
  const run = async (index) => {
    const workspace = ctx.workspaceRegistry.list()[0]
    const { agent } = await ctx.agents.create({ meta: { cwd: workspace.path } })
    ctx.sessionTitle.rename(agent.session, `Run ${index}`)
    await workspace.attachSession(agent.id)
    const turn = `turn-${index}`
    agent.session.append({ type: 'turn/start', data: { turn } })
    agent.session.append({ type: 'turn/end', data: { turn, reason: { kind: 'completed' } } })
    await pause(300)
  }
  // The start has left some work behind, and the first run is slower than all others.
  await pause(8000)
  for (let index = 0; index < 3; index += 1) await run(index)
  const delay = monitorEventLoopDelay({ resolution: 1 })
  delay.enable()
  const runs = []
  for (let index = 3; index < 14; index += 1) {
    delay.reset()
    const before = process.cpuUsage()
    await run(index)
    const { user, system } = process.cpuUsage(before)
    runs.push({ cpu: (user + system) / 1000, still: delay.max / 1e6 })
  }
  delay.disable()
  const median = (what) => Math.round(runs.map((one) => one[what]).sort((one, other) => one - other)[5])
  return { cpu: median('cpu'), still: median('still') }
}
