import { hash } from 'node:crypto'
import { lstatSync } from 'node:fs'
import { mkdir, mkdtemp, readFile, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { pathToFileURL } from 'node:url'
import type { SubprocessService } from '@kestrove-ai/kvr-subprocess'

/** The service `officeKit`. */
export interface OfficeKit {
  /** A key for a document, from a text that says which one it is and that nobody can read in the key. */
  sourceKey(text: string): string
  toPdf(document: OfficeDocument, signal?: AbortSignal): Promise<OfficePdf>
}

export interface OfficeDocument {
  /** In lower case, without a dot. */
  extension: string
  /** Whether someone waits for it. */
  priority: 'foreground' | 'background'
  /** Read only when this version of it is not known yet. */
  source: {
    key: string
    version: string
    size?: number
    read(signal: AbortSignal | undefined, maxBytes: number): Promise<{ bytes: Uint8Array; version: string }>
  }
}

export interface OfficePdf {
  pdf: Uint8Array
  /** Fonts that others stand in for, where that is known. */
  missingFonts?: readonly string[]
}

const MAX_BYTES = 500 * 1024 * 1024

/** Lets an installed office program do the work, one document at a time, and remembers the last one. */
export class OfficeProgram implements OfficeKit {
  readonly #subprocess: SubprocessService
  readonly #program: string
  #home: string | undefined
  #last: { key: string; version: string; pdf: Uint8Array } | undefined
  #done: Promise<unknown> = Promise.resolve()

  constructor(subprocess: SubprocessService, program: string) {
    this.#subprocess = subprocess
    this.#program = program
  }

  sourceKey(text: string): string {
    return hash('sha256', text)
  }

  toPdf(document: OfficeDocument, signal?: AbortSignal): Promise<OfficePdf> {
    const pdf = this.#done.then(() => this.#convert(document, signal))
    this.#done = pdf.catch(() => undefined)
    return pdf
  }

  async dispose(): Promise<void> {
    await this.#done
    if (this.#home && isOurs(this.#home)) await rm(this.#home, { recursive: true, force: true, maxRetries: 3 })
  }

  async #convert({ extension, source }: OfficeDocument, signal?: AbortSignal): Promise<OfficePdf> {
    signal?.throwIfAborted()
    if (this.#last?.key === source.key && this.#last.version === source.version) return { pdf: this.#last.pdf }
    this.#last = undefined
    const { bytes, version } = await source.read(signal, MAX_BYTES)
    const home = await this.#readyHome()
    const folder = await mkdtemp(path.join(home, 'document-'))
    try {
      const file = path.join(folder, `document.${extension}`)
      await writeFile(file, bytes, { mode: 0o600 })
      const profile = `-env:UserInstallation=${pathToFileURL(path.join(home, 'profile'))}`
      const options = ['--headless', '--norestore', '--nolockcheck', '--convert-to', 'pdf', '--outdir', folder]
      const said = await this.#run([this.#program, profile, ...options, file], folder, signal)
      const pdf = await readFile(path.join(folder, 'document.pdf')).catch(() => undefined)
      if (!pdf) throw new Error(`The office program could not read this document. ${said}`.trim())
      this.#last = { key: source.key, version, pdf }
      return { pdf }
    } finally {
      await rm(folder, { recursive: true, force: true, maxRetries: 3 })
    }
  }

  /** Written each time: systems clear away what has lain in the temporary folder for days, whole or in part. */
  async #readyHome(): Promise<string> {
    if (!this.#home || !isOurs(this.#home)) this.#home = await mkdtemp(path.join(tmpdir(), 'kvr-office-'))
    const settings = path.join(this.#home, 'profile', 'user', 'registrymodifications.xcu')
    await mkdir(path.dirname(settings), { recursive: true })
    await writeFile(settings, PROFILE)
    return this.#home
  }

  /** Answers what the program says of failures. */
  async #run(argv: string[], cwd: string, signal?: AbortSignal): Promise<string> {
    const kept = { maxBytes: 4_096 }
    const stdio = { stdin: 'ignore', stdout: kept, stderr: kept } as const
    const child = this.#subprocess.spawn({ argv, cwd, stdio, graceMs: 1_000, signal })
    await child.done
    await child.waitForExit()
    signal?.throwIfAborted()
    return child.collected.stderr!.readFrom(0).text.trim()
  }
}

/**
 * Documents come from anywhere: nothing in them runs, and nothing is fetched for them, as their senders would learn of
 * it. Slides that are passed over in the talk have their pages too, so that pages count like slides.
 */
const SETTINGS: readonly [group: string, values: Record<string, string | number | boolean>][] = [
  [
    'Office.Common/Security/Scripting',
    { DisableMacrosExecution: true, DisableActiveContent: true, BlockUntrustedRefererLinks: true },
  ],
  [
    'Inet/Settings',
    {
      // By hand: what HTTP, HTTPS and FTP ask for goes to a port where nobody listens.
      ooInetProxyType: 2,
      ooInetNoProxy: '',
      ...Object.fromEntries(
        ['HTTP', 'HTTPS', 'FTP'].flatMap((kind) => [
          [`ooInet${kind}ProxyName`, '127.0.0.1'],
          [`ooInet${kind}ProxyPort`, 1],
        ]),
      ),
    },
  ],
  ['Office.Common/Filter/PDF/Export', { ExportHiddenSlides: true }],
]
const ITEMS = SETTINGS.flatMap(([group, values]) =>
  Object.entries(values).map(
    ([name, value]) =>
      `<item oor:path="/org.openoffice.${group}"><prop oor:name="${name}" oor:op="fuse"><value>${value}</value></prop></item>`,
  ),
)
const PROFILE = `<?xml version="1.0" encoding="UTF-8"?>
<oor:items xmlns:oor="http://openoffice.org/2001/registry" xmlns:xs="http://www.w3.org/2001/XMLSchema" xmlns:xsi="http://www.w3.org/2001/XMLSchema-instance">
${ITEMS.join('\n')}
</oor:items>
`

/** Once it is cleared away somebody else may take its name, and put settings there that let macros run. */
function isOurs(home: string): boolean {
  // Windows gives everything the same number.
  return lstatSync(home, { throwIfNoEntry: false })?.uid === (process.getuid?.() ?? 0)
}
