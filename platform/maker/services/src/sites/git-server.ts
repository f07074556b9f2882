/*
 * Serves bare repositories over https by handing requests to git http-backend, and manages them
 * with short git commands. A request first passes the fault hook, then the path pattern and the
 * gate, and only then is a Git process started for it. The process gets the request through its
 * environment and stdin, and its output is split into head and body for the response. The other
 * methods work on the same folder directly, without the gate, so their callers decide who may use
 * them.
 */
import { execFile, spawn } from 'node:child_process'
import { mkdirSync, rmSync, writeFileSync } from 'node:fs'
import type { IncomingMessage, ServerResponse } from 'node:http'
import { createServer, type Server } from 'node:https'
import { devNull } from 'node:os'
import path from 'node:path'
import { pipeline } from 'node:stream/promises'
import { getCACertificates } from 'node:tls'
import { listen } from '../listen.ts'
import { localCertificate } from './certificate.ts'

export interface GitLogin {
  username: string
  password: string
}

export interface GitServerOptions {
  /** Where the repositories are. */
  folder: string
  /** The status with which a request ends before it reaches the repository; nothing lets it in. */
  gate(repository: string, login: GitLogin | undefined): 401 | 403 | 404 | undefined
  /** Whether somebody has ended the request on purpose. */
  meetsFault?(request: IncomingMessage, response: ServerResponse): Promise<boolean>
}

/**
 * Takes '/t1/tea-shop.git/info/refs' apart into 't1/tea-shop' and '/info/refs'. The two names
 * cannot contain dots, so neither can be a step up to a parent folder.
 */
const REPOSITORY = /^\/([\w-]+\/[\w-]+)\.git(\/.*)$/
/** Nothing that this machine's user has set for Git counts here. */
const GIT_SETTINGS = { GIT_CONFIG_GLOBAL: devNull, GIT_CONFIG_NOSYSTEM: '1' }

/** Repositories in a folder, served by the machine's own Git over https. */
export class GitServer {
  /** What clients have to trust: the server's certificate, beside those that they trust anyway. */
  readonly caFile: string
  readonly #options: GitServerOptions
  readonly #folder: string
  readonly #server: Server

  constructor(options: GitServerOptions) {
    this.#options = options
    this.#folder = options.folder
    mkdirSync(this.#folder, { recursive: true, mode: 0o700 })
    // The key is never written down: each start has a certificate of its own.
    const certificate = localCertificate()
    // Git uses this file in place of its usual list, so the default authorities are included; with
    // the one certificate alone, other hosts would fail.
    this.caFile = path.join(this.#folder, 'trusted.pem')
    writeFileSync(this.caFile, [certificate.cert, ...getCACertificates('default')].join('\n'))
    this.#server = createServer(certificate, (request, response) => {
      // The head may have been sent already, so an error can only cut the connection. If the
      // client has left by itself, nothing is logged.
      this.#answer(request, response).catch((cause) => {
        if (!response.destroyed) console.error('velquarin-services: Git request failed:', cause)
        response.destroy()
      })
    })
  }

  /** Answers the port. */
  listen(port?: number): Promise<number> {
    return listen(this.#server, port)
  }

  async close(): Promise<void> {
    // Closing first stops new connections but waits for open ones, which would hold it up as long
    // as a client stays. Cutting them lets the promise resolve.
    const closed = new Promise((resolve) => this.#server.close(resolve))
    this.#server.closeAllConnections()
    await closed
  }

  /** A new repository with one file that says what it is for. */
  async create(repository: string, branch: string, readme: string): Promise<void> {
    const folder = this.#path(repository)
    // The empty template keeps sample hooks and other template files out of the repository.
    await git(['init', '--quiet', '--bare', '--template=', `--initial-branch=${branch}`, folder])
    const message = 'Initial commit'
    // A bare repository has no working files to commit, so the commit is written as a fast-import
    // stream. Lengths count bytes, not characters: '# 我的站点' with its line break has 7 characters
    // but 15 bytes.
    const commit = [
      `commit refs/heads/${branch}`,
      'committer Velquarin <services@velquarin.invalid> now',
      `data ${Buffer.byteLength(message)}\n${message}`,
      `M 100644 inline README.md\ndata ${Buffer.byteLength(readme)}\n${readme}\n`,
    ]
    await git(['-C', folder, 'fast-import', '--quiet', '--date-format=now'], commit.join('\n'))
  }

  remove(repository: string): void {
    rmSync(this.#path(repository), { recursive: true, force: true })
  }

  async hasCommit(repository: string, commit: string): Promise<boolean> {
    // The ending ^{commit} makes the id of a file or folder fail. Any other failure, such as an
    // absent repository, also answers false.
    const found = git(['-C', this.#path(repository), 'cat-file', '-e', `${commit}^{commit}`])
    return found.then(
      () => true,
      () => false,
    )
  }

  /** A copy of the files alone. */
  async checkOut(repository: string, commit: string, folder: string): Promise<void> {
    // Files are left out at first, because the wanted commit need not be the newest one.
    await git(['clone', '--quiet', '--no-checkout', this.#path(repository), folder])
    await git(['-C', folder, 'checkout', '--quiet', commit])
  }

  #path(repository: string): string {
    return path.join(this.#folder, `${repository}.git`)
  }

  async #answer(request: IncomingMessage, response: ServerResponse): Promise<void> {
    // When this is true the hook has dealt with the response, and nothing more may be written to
    // it.
    if (await this.#options.meetsFault?.(request, response)) return
    const url = new URL(request.url ?? '/', 'https://127.0.0.1')
    const [, repository, rest] = REPOSITORY.exec(url.pathname) ?? []
    const login = loginOf(request)
    const refused = repository && rest ? this.#options.gate(repository, login) : 404
    if (refused) {
      // Git sends its login only after this challenge. The connection is closed because the body
      // of the refused request may be unread.
      const challenge = refused === 401 ? { 'www-authenticate': 'Basic realm="Velquarin", charset="UTF-8"' } : {}
      return void response.writeHead(refused, { connection: 'close', ...challenge }).end()
    }
    const { headers, method } = request
    // Variables that are undefined are not passed on, so a push sent in chunks has no
    // CONTENT_LENGTH and is read to its end.
    const child = spawn('git', ['http-backend'], {
      stdio: ['pipe', 'pipe', 'ignore'],
      env: {
        ...GIT_SETTINGS,
        PATH: process.env.PATH,
        GIT_PROJECT_ROOT: this.#folder,
        GIT_HTTP_EXPORT_ALL: '1',
        GIT_PROTOCOL: String(headers['git-protocol'] ?? ''),
        PATH_INFO: url.pathname,
        QUERY_STRING: url.search.slice(1),
        REQUEST_METHOD: method,
        CONTENT_TYPE: headers['content-type'] ?? '',
        CONTENT_LENGTH: headers['content-length'],
        HTTP_CONTENT_ENCODING: headers['content-encoding'],
        // Only who has a name may push.
        REMOTE_USER: login?.username,
        REMOTE_ADDR: '127.0.0.1',
      },
    })
    child.once('error', (cause) => response.destroy(cause))
    // Ends Git when the client leaves early, so that no process goes on working for nobody.
    response.once('close', () => child.kill())
    // Git may answer before it has read everything.
    pipeline(request, child.stdin).catch(() => undefined)
    // Latin-1 keeps one character for each byte, so the part of the body that arrives with the
    // head can be turned back into the same bytes.
    let head = ''
    // Leaving the loop would normally destroy the stream, and the rest of the body with it.
    for await (const chunk of child.stdout.iterator({ destroyOnReturn: false })) {
      head += (chunk as Buffer).toString('latin1')
      if (head.includes('\r\n\r\n')) break
    }
    const end = head.indexOf('\r\n\r\n')
    if (end < 0) throw new Error('git http-backend gave no answer')
    const fields = head
      .slice(0, end)
      .split('\r\n')
      .map((line) => /^([^:]+):\s*(.*)$/.exec(line)!.slice(1) as [string, string])
    // Git names a status only when it differs from success: '404 Not Found' becomes 404, and none
    // becomes 200.
    const { Status, ...answered } = Object.fromEntries(fields)
    response.writeHead(Number.parseInt(Status ?? '200', 10), answered)
    response.write(Buffer.from(head.slice(end + 4), 'latin1'))
    await pipeline(child.stdout, response)
  }
}

/**
 * The name ends at the first colon, so 'ann:a:b' has the password 'a:b'. A missing header, an
 * empty name or an empty password all count as no login.
 */
function loginOf(request: IncomingMessage): GitLogin | undefined {
  const [, encoded] = /^Basic (.+)$/i.exec(request.headers.authorization ?? '') ?? []
  const [, username, password] = /^([^:]*):(.*)$/s.exec(Buffer.from(encoded ?? '', 'base64').toString('utf8')) ?? []
  return username && password ? { username, password } : undefined
}

function git(args: string[], input = ''): Promise<void> {
  return new Promise((resolve, reject) => {
    const env = { ...GIT_SETTINGS, PATH: process.env.PATH }
    const child = execFile('git', args, { env }, (error) => (error ? reject(error) : resolve()))
    // Git may end before it has read its input. That write error is ignored, because the exit code
    // decides whether the command failed.
    child.stdin?.on('error', () => undefined).end(input)
  })
}
