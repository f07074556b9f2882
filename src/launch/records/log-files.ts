import { app } from 'desktop-webview'
import { maskSecrets } from '../../common/mask-secrets.ts'
import { messageOf } from '../../common/message-of.ts'
import { inUserData } from '../../common/user-data.ts'
import { LogFileSink } from '../../diagnostics/log-file-sink.ts'

const MIB = 1024 * 1024
const KEPT_DAYS = 7

/** Opens the log of this run. Without log files the application runs too, and says so once. */
export function openLogFiles(userData: string, version: string): LogFileSink | undefined {
  try {
    const sink = new LogFileSink(inUserData(userData, 'logs'), {
      maxFileBytes: 10 * MIB,
      maxDirectoryBytes: 200 * MIB,
    })
    sink.enforceDirectoryCap()
    sink.purgeOlderThan(KEPT_DAYS)
    sink.writeHeader(
      `--- kvr-plugin-desktop ${app.name} ${version} ${process.platform} node ${app.scriptVersion} run ${Date.now()} ---`,
    )
    return sink
  } catch (error) {
    process.stderr.write(`kvr-plugin-desktop: file logging unavailable: ${maskSecrets(messageOf(error))}\n`)
    return undefined
  }
}
