import { readFile } from 'node:fs/promises'
import path from 'node:path'
import { writeFileAtomic } from '@kestrove-ai/kvr-atomic-write'
import { runToEnd } from '../common/watched-process.ts'
import { windowsProgram } from '../common/windows-program.ts'

/** Tells the user's other programs where the host keeps its state; `KVR_HOME` stays within this process and its children. */
export const VELQUARIN_HOME_ENV = 'VELQUARIN_HOME'
export const MACOS_LAUNCH_AGENT_LABEL = 'com.velquarin.work.environment'

/** A development build must not lead other programs into its state. */
export function shouldPublishVelquarinHome(identity: { development: boolean }): boolean {
  return !identity.development
}

/** A help for others, never a condition: whatever fails here, the application starts. */
export async function publishVelquarinHome(
  platform: NodeJS.Platform,
  identity: { development: boolean },
  home: string,
): Promise<void> {
  if (!shouldPublishVelquarinHome(identity)) return
  try {
    if (platform === 'win32') await publishVelquarinHomeWindows(home)
    if (platform === 'darwin') await publishVelquarinHomeMacos(home)
  } catch {
    // Another start tries again.
  }
}

type Run = (command: string, args: string[]) => Promise<{ exitCode: number | null; stdout: string }>

const REGISTRY = windowsProgram('reg.exe')
const REGISTRY_VALUE = ['HKCU\\Environment', '/v', VELQUARIN_HOME_ENV]

export async function publishVelquarinHomeWindows(
  home: string,
  { run = quietly, broadcast = windowsBroadcastEnvironmentChange } = {},
): Promise<void> {
  if ((await windowsReadVelquarinHome(run)) === home) return
  const { exitCode } = await run(REGISTRY, ['add', ...REGISTRY_VALUE, '/t', 'REG_SZ', '/d', home, '/f'])
  if (exitCode === 0) await broadcast()
}

export async function windowsReadVelquarinHome(
  run: Run = quietly,
  environment: NodeJS.ProcessEnv = process.env,
): Promise<string | undefined> {
  const { exitCode, stdout } = await run(REGISTRY, ['query', ...REGISTRY_VALUE])
  if (exitCode !== 0) return undefined
  const value = /^\s*VELQUARIN_HOME\s+REG_SZ\s+(\S.*)$/m.exec(stdout)?.[1]?.trim()
  // The program answers in the console's code page. What the desktop's shell has handed down is exact.
  return value?.includes('\uFFFD') ? environment[VELQUARIN_HOME_ENV] : value
}

/** Programs that start from now on see the new value. Without it they do so after the next sign-in. */
export async function windowsBroadcastEnvironmentChange(): Promise<void> {
  const HWND_BROADCAST = 0xffff
  const WM_SETTINGCHANGE = 0x001a
  const SMTO_ABORTIFHUNG = 0x0002
  try {
    const { default: koffi } = await import('koffi')
    const send = koffi
      .load('user32.dll')
      .func('__stdcall', 'SendMessageTimeoutW', 'intptr_t', [
        'uintptr_t',
        'uint32_t',
        'uintptr_t',
        'str16',
        'uint32_t',
        'uint32_t',
        koffi.out(koffi.pointer('uintptr_t')),
      ])
    // On a thread of its own: every window may take its time to answer.
    await new Promise((resolve) =>
      send.async(HWND_BROADCAST, WM_SETTINGCHANGE, 0, 'Environment', SMTO_ABORTIFHUNG, TIMEOUT_MS, [0], resolve),
    )
  } catch {
    // The value itself is written.
  }
}

export async function publishVelquarinHomeMacos(
  home: string,
  { run = quietly, file = macosLaunchAgentPlistPath() } = {},
): Promise<void> {
  await run('launchctl', ['setenv', VELQUARIN_HOME_ENV, home])
  if (file === undefined) return
  const expected = macosPlistContent(home)
  if ((await readFile(file, 'utf8').catch(() => undefined)) === expected) return
  await writeFileAtomic(file, expected, { mode: 0o644 })
  await run('launchctl', ['unload', file])
  await run('launchctl', ['load', file])
}

/** Sets the variable again at every sign-in. */
export function macosLaunchAgentPlistPath(environment: NodeJS.ProcessEnv = process.env): string | undefined {
  const { HOME } = environment
  return HOME ? path.posix.join(HOME, 'Library', 'LaunchAgents', `${MACOS_LAUNCH_AGENT_LABEL}.plist`) : undefined
}

export function macosPlistContent(home: string): string {
  const value = home.replace(/["\\]/g, String.raw`\$&`).replaceAll('&', '&amp;').replaceAll('<', '&lt;')
  return `<?xml version="1.0" encoding="UTF-8"?>
<!DOCTYPE plist PUBLIC "-//Apple//DTD PLIST 1.0//EN" "http://www.apple.com/DTDs/PropertyList-1.0.dtd">
<plist version="1.0">
<dict>
\t<key>Label</key>
\t<string>${MACOS_LAUNCH_AGENT_LABEL}</string>
\t<key>ProgramArguments</key>
\t<array>
\t\t<string>/bin/launchctl</string>
\t\t<string>setenv</string>
\t\t<string>${VELQUARIN_HOME_ENV}</string>
\t\t<string>${value}</string>
\t</array>
\t<key>RunAtLoad</key>
\t<true/>
</dict>
</plist>
`
}

const TIMEOUT_MS = 5000

function quietly(command: string, args: string[]): ReturnType<Run> {
  return runToEnd(command, args, { timeoutMs: TIMEOUT_MS, maxOutputBytes: 64 * 1024 })
}
