/*
 * Follows a failure from the start that it ended to the gateway, which a local HTTP server plays.
 * The first start fails on a plugin that is not installed, the second is healthy and sends the
 * report, and the stored file has to vanish once the server has accepted it. A second test hands
 * the reporter nonsense and expects the application to carry on.
 */
import { once } from 'node:events'
import { globSync, rmSync } from 'node:fs'
import http from 'node:http'
import type { AddressInfo } from 'node:net'
import path from 'node:path'
import { json } from 'node:stream/consumers'
import { expect, onTestFinished, test, vi } from 'vitest'
import { writeFiles } from '../src/common/test-folder.ts'
import type { ClientExceptionReport } from '../src/diagnostics/reports/exception-report.ts'
import { machine } from './desktop.ts'

test('why a start failed reaches the gateway once the next start has somebody signed in', async () => {
  const received: { authorization?: string; reports: ClientExceptionReport[] }[] = []
  const server = http.createServer(async (request, response) => {
    const { reports } = (await json(request)) as { reports: ClientExceptionReport[] }
    received.push({ authorization: request.headers.authorization, reports })
    // Every report is acknowledged by its id. The last check, that no stored report remains,
    // depends on this answer.
    const accepted = reports.map(({ clientReportId }) => clientReportId)
    response.end(JSON.stringify({ code: '0000', data: { accepted, duplicated: [], rejected: [], retryable: [] } }))
  })
  server.listen(0, '127.0.0.1')
  await once(server, 'listening')
  onTestFinished(() => {
    server.closeAllConnections()
    server.close()
  })

  const { start, userData } = machine({
    VELQUARIN_BASE_URL: `http://127.0.0.1:${(server.address() as AddressInfo).port}`,
    VELQUARIN_ACCOUNT_ID: 'me',
    VELQUARIN_GATEWAY_API_KEY: 'hunter2',
  })
  const patch = 'kvr-home/profiles/desktop/ravlin.patch.yml'
  writeFiles(userData, { [patch]: '[{ insert: [{ id: bad, name: not-installed }] }]' })
  expect(await (await start()).exited).toBe(1)
  // The cause has to go before the second start, which could not become healthy otherwise.
  rmSync(path.join(userData, patch))
  await (await start()).healthy()
  await vi.waitFor(() => expect(received).toHaveLength(1))
  // An array in toMatchObject must agree in length, so `[{}]` asks for exactly one report,
  // whatever is in it.
  expect(received[0]).toMatchObject({ authorization: 'Bearer hunter2', reports: [{}] })
  const { message, snapshot } = received[0]!.reports[0]!
  expect(message).toMatch(/^主窗口启动失败｜host-boot｜.*not-installed/)
  // The log lines come from the failed start, although the healthy one after it did the sending.
  expect(snapshot.recentLogs.join('\n')).toContain('startup.stage.started host-boot')
  await vi.waitFor(() => expect(globSync(path.join(userData, 'exception-reports/*.json'))).toEqual([]))
})

test('a plugin that tells of a failure in a way that the reporter doesn’t understand ends nothing', async () => {
  const desktop = await machine().start()
  await desktop.healthy()
  await desktop.run(({ ctx }) => ctx.get('desktopExceptionEnvironment')!.capturePluginFailure(undefined as never))
  await desktop.says('TypeError')
  // 143 is 128 + 15, the exit code for SIGTERM: the application was still running and ended only
  // because it was told to stop.
  expect(await desktop.stop()).toBe(143)
  expect(desktop.output()).not.toContain('could not start')
})
