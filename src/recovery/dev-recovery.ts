/*
 * Plays through startup recovery in a temporary folder whose profile lists a plugin that counts as
 * broken while it is active. The app's folders and KVR_HOME are pointed there first. Then a loop
 * runs the simulated start, and a failure leads to the recovery window or, if that is unavailable,
 * to the native dialog. 'restart' runs the simulated start again in the same process, and any
 * other answer ends the run. Once the plugin is no longer active, a box tells of the success.
 */
import { randomUUID } from 'node:crypto'
import { mkdirSync, mkdtempSync, writeFileSync } from 'node:fs'
import { writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { app, showMessageBox } from 'desktop-webview'
import { messageOf } from '../common/message-of.ts'
import { PRIVATE_FILE } from '../common/private-file.ts'
import { readDesktopProfileBundleInventory } from '../profiles/plugins/disabled-bundles.ts'
import { DESKTOP_BASE_BUNDLES } from '../profiles/product-bundles.ts'
import type { DesktopStartupRecoveryControllerOptions } from './plugin-changes.ts'
import { DesktopStartupRecoveryController } from './plugin-changes.ts'
import { NativeFatalRecovery } from './recovery-dialog.ts'
import { DesktopStartupRecoveryWindow, withdrawRecoveryPage } from './recovery-window.ts'

export const DEV_RECOVERY_PLUGIN = 'vlq-dev-broken-plugin'

const PROFILE_NAME = 'desktop'

/** A home of its own, whose profile has a plugin that fails every start. It stays for the developer to look at. */
export function createDevRecoveryFixture(isPackaged: boolean) {
  if (isPackaged) throw new Error('Interactive recovery simulation is available only in unpackaged development builds.')
  const root = mkdtempSync(path.join(tmpdir(), 'vlq-dev-recovery-'))
  const homeDir = path.join(root, 'kvr-home')
  const userData = path.join(root, 'user-data')
  const profileDir = path.join(homeDir, 'profiles', PROFILE_NAME)
  mkdirSync(profileDir, { recursive: true })
  // The plugin is merely listed here, none of its files are written; its failure comes from
  // activate.
  const bundles = [...DESKTOP_BASE_BUNDLES, DEV_RECOVERY_PLUGIN]
  const manifest = { name: `kvr-profile-${PROFILE_NAME}`, private: true, kvr: { profile: { bundles } } }
  writeFileSync(path.join(profileDir, 'package.json'), JSON.stringify(manifest, null, 2))
  writeFileSync(path.join(profileDir, 'ravlin.patch.yml'), '[]\n')
  const pluginState = { homeDir, profileName: PROFILE_NAME, userData }
  return {
    root,
    userData,
    pluginState,
    /** In place of a start. */
    activate(): void {
      // Asked for anew at each call, so a recovery that switches the plugin off between two rounds
      // changes the outcome. A plugin that is missing from the inventory passes as well.
      const found = readDesktopProfileBundleInventory(pluginState).find(
        ({ packageName }) => packageName === DEV_RECOVERY_PLUGIN,
      )
      if (found?.status !== 'active') return
      throw new Error(`[DEV 故障注入] ${DEV_RECOVERY_PLUGIN} 启动失败。仅测试恢复流程，不代表真实插件归因。`)
    },
  }
}

type Fixture = ReturnType<typeof createDevRecoveryFixture>

/** Lets a developer go through the recovery of a start that never was, without touching anything of theirs. */
export async function runDevRecovery(): Promise<void> {
  const fixture = createDevRecoveryFixture(app.isPackaged)
  const { root, userData, pluginState } = fixture
  app.name = 'Velquarin Recovery Test'
  // These paths are set before the app is waited for, so that what it stores goes into the fixture
  // and not into the developer's own folders.
  app.setPath('userData', userData)
  app.setPath('sessionData', userData)
  const crashDumps = path.join(root, 'crash-dumps')
  mkdirSync(crashDumps)
  app.setPath('crashDumps', crashDumps)
  process.env.KVR_HOME = pluginState.homeDir
  process.stdout.write(`DEV_RECOVERY_ROOT=${root}\n`)
  await app.whenReady()
  // Without its page the recovery window cannot serve, which leads recover on to the native
  // dialog.
  if (app.arguments.includes('--native-dialog')) withdrawRecoveryPage()
  // A plain restart meets the same active plugin and fails again; after the plugin was disabled,
  // activate returns and the loop ends.
  for (;;) {
    try {
      fixture.activate()
      return await tellOfSuccess(root)
    } catch (error) {
      if ((await recover(fixture, messageOf(error))) !== 'restart') return
    }
  }
}

async function tellOfSuccess(root: string): Promise<void> {
  await showMessageBox({
    type: 'info',
    title: 'DEV 恢复测试',
    message: '故障插件已停用，模拟启动通过。',
    detail: `这不是完整产品启动验收。临时数据和备份保留在：\n${root}`,
    buttons: ['退出测试'],
  })
}

async function recover({ root, pluginState }: Fixture, failure: string): Promise<'restart' | 'quit'> {
  // Each round gets a fresh id, and the controller is given the same one as its own and as the
  // current generation, so the two agree.
  const generation = { profileName: PROFILE_NAME, generationId: randomUUID() }
  const controller = new DesktopStartupRecoveryController({
    pluginState,
    generationId: generation.generationId,
    installRecovery: EMPTY_INSTALL_LOG,
    currentGeneration: () => generation,
    logger: console,
  })
  const writeReport = async () => {
    // The name is fixed, so a later report replaces the earlier one.
    const report = path.join(root, 'diagnostics.txt')
    await writeFile(report, `${failure}\nIsolated fixture: ${root}\n`, { mode: PRIVATE_FILE })
    return report
  }
  // Works in two steps, so that a confirmation can come between them: the preview is made first,
  // and the function it answers with carries out that very preview by its id.
  const prepareDisable = async () => {
    const previewId = await controller.previewDisableAll()
    return async () => {
      const backup = await controller.executeDisableAll(previewId)
      process.stdout.write(`DEV_RECOVERY_BACKUP=${backup}\n`)
      return backup
    }
  }
  try {
    const window = new DesktopStartupRecoveryWindow({
      locale: 'zh',
      failureStage: 'host-boot',
      failureDetail: `${failure}\n\n独立临时目录：${root}\n普通重启会再次触发异常；停用故障插件后重启可验证恢复。`,
      controller,
      exportDiagnostics: writeReport,
      prepareDisableThirdPartyPlugins: prepareDisable,
    })
    const result = await window.run()
    // A choice made in the window is final; the dialog is for a window that could not be used.
    if (result !== 'unavailable') return result
    const dialog = new NativeFatalRecovery({
      locale: 'zh',
      show: async (options) => (await showMessageBox(options)).response,
      writeReport,
      prepareDisable,
    })
    // The await keeps the controller alive while the dialog is open; without it the finally block
    // would dispose of it at once.
    return await dialog.run(`${failure}\n恢复页故意不可用：${window.unavailableReason}\n隔离数据：${root}`)
  } finally {
    controller.dispose()
  }
}

function noTransaction(): never {
  throw new Error('No installation transaction in this fixture.')
}

/**
 * An install log without a transaction: read finds none, and the two actions that need one throw.
 * rewriteProfile simply runs the work it is given.
 */
const EMPTY_INSTALL_LOG: DesktopStartupRecoveryControllerOptions['installRecovery'] = {
  read: async () => undefined,
  restore: async () => noTransaction(),
  requestRetry: async () => noTransaction(),
  filesSetAside: () => [],
  rewriteProfile: async (work) => await work(),
}
