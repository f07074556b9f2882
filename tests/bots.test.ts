/*
 * Takes one bot from the market through adding, a run of its task, publishing and removal, against
 * local services and a scripted model. The steps build on each other, and signing in has to come
 * first. Buttons are pressed in the page, while results are read from the services on `ctx`.
 */
import { DEMO_ACCOUNT, startServices } from 'velquarin-services'
import { expect, onTestFinished, test, vi } from 'vitest'
import { scriptedEndpoint } from '../platform/host/kvr-llm/src/scripted-endpoint.ts'
import { machine, press } from './desktop.ts'

test('a bot of the market is taken on with its task, does it as itself, and takes it along when it goes', async () => {
  const services = await startServices()
  onTestFinished(() => services.close())
  const endpoint = await scriptedEndpoint({ text: ['Two are late.'] })
  onTestFinished(() => endpoint.close())
  const { start } = machine({
    KVR_LLM_BASE_URL: endpoint.baseUrl,
    KVR_LLM_MODEL: 'scripted',
    VELQUARIN_BASE_URL: services.url,
  })
  const desktop = await start()
  await desktop.healthy()
  const { username: account, password } = DEMO_ACCOUNT
  await desktop.run(
    async ({ page }, login) => {
      const ask = (action: object) => {
        // Stringified twice: once for the request's body, once more to make that body a string
        // literal in the page's source.
        const body = JSON.stringify(JSON.stringify(action))
        const init = `{ method: 'POST', headers: { 'content-type': 'application/json' }, body: ${body} }`
        return page()!.runScript<any>(`fetch('/api/velquarin-auth', ${init}).then((answer) => answer.json())`)
      }
      // Signing in takes two calls: the login answers with the tenants, then the first of them is
      // selected.
      const { tenants } = await ask(login)
      await ask({ action: 'select-tenant', tenantId: tenants[0].id })
    },
    { action: 'password-login', account, password, agreementAccepted: true },
  )

  for (const button of ['Bots', 'Market', 'View: 询盘跟进助手', 'Add']) await press(desktop, button)
  const tasks = () => desktop.run(async ({ ctx }) => (await ctx.desktopAutomations.list()).definitions)
  const [task] = await vi.waitFor(async () => {
    const found = await tasks()
    expect(found).toMatchObject([{ title: '跟进提醒', schedule: { kind: 'weekdays', time: '09:30' } }])
    return found
  })
  const run = await vi.waitFor(() => desktop.run(({ ctx }, id) => ctx.desktopAutomations.run(id), task!.id))
  expect(run).toMatchObject({ status: 'completed', error: null })
  expect(JSON.stringify(endpoint.requests[0])).toContain('你是外贸询盘跟进助手')

  await press(desktop, 'Publish: 询盘跟进助手')
  // Until the dialog is open and its button enabled, `querySelector` gives null, so the click
  // throws and is tried again.
  await vi.waitFor(() =>
    desktop.run(({ page }) =>
      page()!.runScript(`document.querySelector('[role=dialog] [type=submit]:not(:disabled)').click()`),
    ),
  )
  await vi.waitFor(async () => {
    const { list } = await desktop.run(({ ctx }) =>
      ctx.desktopBotTemplateMarket.remote.search({ keyword: '询盘跟进助手' }),
    )
    // Two entries are found: the one just published, which comes first, and one by somebody else.
    expect(list.map(({ uploadedByMe }) => uploadedByMe)).toEqual([true, false])
  })

  // The spread carries the other fields of the bot's task over, so removing the bot has to take
  // this one too.
  await desktop.run(async ({ ctx }) => {
    const [own] = (await ctx.desktopAutomations.list()).definitions
    return ctx.desktopAutomations.create({ ...own, title: 'Later', instruction: 'Made by its user' })
  })
  await press(desktop, 'Remove: 询盘跟进助手')
  await desktop.run(({ page }) =>
    page()!.runScript(`document.querySelector('[role=dialog] [data-look=danger]').click()`),
  )
  await vi.waitFor(async () => expect(await tasks()).toEqual([]))
})
