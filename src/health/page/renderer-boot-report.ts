import { maskSecrets } from '../../common/mask-secrets.ts'
import type { FailedRendererBootReport, RendererBootReport, RendererModuleFailure } from '../renderer-boot-contract.ts'
import { RENDERER_BOOT_REPORT_PATH } from '../renderer-boot-contract.ts'

const ACTIVE = 2
const MAX_REPORT_BYTES = 15 * 1024
/** The product's own packages with a page. */
const OWN_PACKAGE =
  /^(@kestrove-ai\/.*|@velquarin\/vlq-qz-bot|kvr-plugin-(desktop|browser|astro-visual-editor|velquarin-.*))$/

/** The host's page loader, as far as a boot report needs it. */
export interface ClientPluginLoader {
  /** Settles when the activation under way has finished. */
  await(): Promise<unknown>
  entries: Iterable<{ options: { name: string }; fiber?: { state: number } }>
}

type Post = (path: string, init: RequestInit) => Promise<Pick<Response, 'ok' | 'status'>>
type ReadFailures = () => readonly RendererModuleFailure[]

/** Waits for the page's plugins to settle and says whether all of them run. */
export async function rendererBootReport(
  loader: ClientPluginLoader,
  readFailures: ReadFailures = () => [],
): Promise<RendererBootReport> {
  let error: string | undefined
  try {
    await loader.await()
  } catch (cause) {
    error = maskSecrets(cause instanceof Error ? cause.message : String(cause)).slice(0, 1024)
  }
  const plugins = [...loader.entries]
    .filter((entry) => entry.fiber?.state !== ACTIVE)
    .slice(0, 64)
    .map((entry) => entry.options.name.slice(0, 128))
  const failures = moduleFailures(readFailures)
  if (error === undefined && !plugins.length && !failures.length) return { status: 'healthy' }
  return fitted({
    status: 'failed',
    plugins,
    ...(failures.length && { failures }),
    ...(error !== undefined && { error }),
  })
}

export async function postRendererBootReport(report: RendererBootReport, post: Post): Promise<void> {
  const response = await post(RENDERER_BOOT_REPORT_PATH, {
    method: 'POST',
    headers: { 'content-type': 'application/json' },
    cache: 'no-store',
    body: JSON.stringify(report),
  })
  if (!response.ok) throw new Error(`kvr-plugin-desktop: renderer boot report failed with HTTP ${response.status}`)
}

/** Sends one report for this page load, once the activation that installs this reporter has finished. */
export function startRendererBootReporter(
  loader: ClientPluginLoader,
  post: Post = pageFetch,
  readFailures?: ReadFailures,
): () => void {
  let active = true
  const send = async () => {
    const report = await rendererBootReport(loader, readFailures)
    // What an added plugin draws may never end. The page itself need not be drawn for its report.
    if ([...loader.entries].some(({ options }) => !OWN_PACKAGE.test(options.name)))
      await new Promise((resolve) => setTimeout(resolve))
    if (active) await postRendererBootReport(report, post)
  }
  send().catch((cause) => console.error('kvr-plugin-desktop: failed to report renderer boot health', cause))
  return () => {
    active = false
  }
}

export async function sendRendererBootReport(
  loader: ClientPluginLoader,
  post: Post = pageFetch,
): Promise<RendererBootReport> {
  const report = await rendererBootReport(loader)
  await postRendererBootReport(report, post)
  return report
}

function pageFetch(path: string, init: RequestInit): Promise<Response> {
  return fetch(path, init)
}

function moduleFailures(read: ReadFailures): RendererModuleFailure[] {
  try {
    return read()
      .slice(0, 16)
      .map(({ id, message }) => ({ id: id.slice(0, 214), message: maskSecrets(message).slice(0, 256) }))
  } catch {
    return []
  }
}

/** Drops plugin names, then failures, until the report fits; one name always stays. */
function fitted(report: FailedRendererBootReport): RendererBootReport {
  const size = () => new TextEncoder().encode(JSON.stringify(report)).length
  while (size() > MAX_REPORT_BYTES) {
    if (report.plugins.length > 1) report.plugins.pop()
    else if (report.failures?.length) report.failures.pop()
    else break
  }
  return report
}
