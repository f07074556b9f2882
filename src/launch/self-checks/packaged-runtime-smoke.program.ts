/*
 * Runs the self-checks of a packed application in sequence and prints one marker if they all pass.
 * The checks that write files share one scratch folder, which is removed whether they pass or not.
 * A check that throws rejects the top-level await, so the process ends with an error and the
 * marker is never written.
 */
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { fileURLToPath } from 'node:url'
import { smokeNativeParts } from './native-parts.ts'
import { smokeBundledBotHost, smokeKnowledgeHost, smokeShippedPackages } from './packaged-plugins.ts'
import { smokePackagedWindowsSubprocess } from './packaged-subprocess-smoke.ts'
import { smokeProxyRuntime } from './proxy-smoke.ts'
import { smokeRemoteControl } from './remote-control-smoke.ts'
import { smokeSessionMigration } from './session-migration-smoke.ts'

// Packing runs this from inside the packed application. What fails ends the process and says why.
const resources = path.resolve(path.dirname(fileURLToPath(import.meta.url)), '..', '..')
const scratch = mkdtempSync(path.join(tmpdir(), 'kvr-packaged-session-migration-'))
try {
  await smokePackagedWindowsSubprocess(resources, scratch)
  smokeShippedPackages()
  await smokeBundledBotHost()
  await smokeKnowledgeHost()
  // Nobody builds its programs for Linux.
  if (process.platform !== 'linux') await smokeRemoteControl(resources, scratch)
  await smokeNativeParts(scratch)
  await smokeSessionMigration(scratch)
} finally {
  rmSync(scratch, { recursive: true, force: true, maxRetries: 5 })
}
// This one needs no folder, so it runs after the cleanup.
await smokeProxyRuntime()
process.stdout.write('KVR_PACKAGED_RUNTIME_OK')
