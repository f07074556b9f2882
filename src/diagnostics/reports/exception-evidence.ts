import { StringDecoder } from 'node:string_decoder'
import { CONTROL_CHARACTER, TERMINAL_SEQUENCE } from '../../common/diagnostic-tail.ts'
import { maskSecrets } from '../../common/mask-secrets.ts'

const LONGEST_TEXT = 8192
/** A plugin on one line, with a picture in it, makes a stack trace of megabytes. */
const LONGEST_READ = 65_536
const LONGEST_SUMMARY = 300
const MAX_ERRORS = 4
const MAX_INNER_ERRORS = 3
const MAX_LINES = 20
const MAX_LINE_BYTES = 2048
const MAX_LINES_BYTES = 24_576

/** What goes wrong within the reports themselves is no evidence of anything else. */
export const REPORTER_NAME = 'desktop-exception-reporting'

/** Files of the interface may be named: they are the same on every machine. */
const SHIPPED = String.raw`\.(?:[cm]?js|tsx?|css|html)`
const SHIPPED_NAME = new RegExp(`${SHIPPED}$`, 'i')
/** Of any kind: those of databases and proxies often hold a password. */
const ADDRESS = /[a-z][\w+.-]{1,20}:\/\/[^\s)>"']*/gi
const SENSITIVE_VALUE =
  /(?:\b(?:requestBody|responseBody|body|prompt|messages?|conversation|payload|smsCode|verificationCode|account|username|phone|email|state|set-cookie|cookie)|验证码|密码|请求体|响应体|会话内容)["']?\s*[:=：][\s\S]*?(?=\r?\n[^\S\n]*(?:at |Caused by:)|$)/gi
const PATH_START = String.raw`(?<=^|[\s("'=])(?:[a-z]:[\\/]|\\\\|\/(?!\/))`
const SHIPPED_PATH = new RegExp(
  String.raw`${PATH_START}(?:(?!${PATH_START})[^()\r\n])*?(?<=[\\/])([\w.@-]+${SHIPPED}(?::\d+){0,2})(?=[)\s]|$)`,
  'gim',
)
/** Names in such places may have spaces and parentheses. */
const USER_PATH =
  /(?<![\w/\\])(?:[a-z]:[\\/]|\\\\|\/(?:Users|home|private|tmp|var|Volumes|mnt|opt)\/)(?:[^\r\n)]|\)(?=[\\/]))*/gi
/** In quotes, a name with spaces is whole. */
const OTHER_PATH = /(?<=^|[\s("'=])~?\/(?!api\/|v1\/|[\s/])(?:(?<=["']~?\/)[^"'\r\n]*(?=["'])|[^\s)"']*)/gm
const EMAIL = /(?<![\w.+-])[\w.+-]+@[\w.-]+\.[a-z]{2,}/gi
const MOBILE_NUMBER = /(?<!\d)(?:\+86)?1[3-9]\d{9}(?!\d)/g

/** A text that may leave this machine: nothing in it tells of its user, or of what the user wrote. */
export function technicalText(value: unknown, token?: string): string {
  const redacted = readable(value, token)
    .replace(ADDRESS, shortAddress)
    .replace(SENSITIVE_VALUE, '[redacted]')
    .replace(SHIPPED_PATH, '$1')
    .replace(USER_PATH, '[path]')
    .replace(OTHER_PATH, '[path]')
    .replace(EMAIL, '[email]')
    .replace(MOBILE_NUMBER, '[phone]')
    .replace(CONTROL_CHARACTER, '')
  return start(maskSecrets(redacted), LONGEST_TEXT)
}

/** One line about a failure. */
export function safePluginSummary(value: unknown): string {
  const line = typeof value === 'string' ? value.replace(/[\r\n]+/g, ' ').trim() : ''
  return start(technicalText(line), LONGEST_SUMMARY) || '插件运行异常'
}

/** The newest lines that have room, oldest first. */
export function safeReportLogs(value: unknown, token?: string): string[] {
  const kept: string[] = []
  let bytes = 0
  for (const line of (Array.isArray(value) ? value : []).slice(-MAX_LINES).reverse()) {
    if (typeof line !== 'string' || line.includes(REPORTER_NAME)) continue
    const readableLine = readable(line, token).replace(TERMINAL_SEQUENCE, '').replace(CONTROL_CHARACTER, '')
    // A decoder leaves out the character that the cut went through.
    const text = new StringDecoder().write(Buffer.from(maskSecrets(readableLine)).subarray(0, MAX_LINE_BYTES))
    bytes += Buffer.byteLength(text)
    if (bytes > MAX_LINES_BYTES) break
    if (text) kept.unshift(text)
  }
  return kept
}

export interface ErrorEvidence {
  message: string
  stackTrace: string
  /** What the operating system said. */
  systemErrors: string[]
}

/** What a thrown value says, with its causes. */
export function errorEvidence(thrown: unknown): ErrorEvidence {
  const errors = new Set<NodeJS.ErrnoException>()
  const visit = (value: unknown) => {
    if (errors.size === MAX_ERRORS || !(value instanceof Error) || errors.has(value)) return
    errors.add(value)
    visit(value.cause)
    if (value instanceof AggregateError && Array.isArray(value.errors)) {
      for (const inner of value.errors.slice(0, MAX_INNER_ERRORS)) visit(inner)
    }
  }
  visit(thrown)
  const found = [...errors].map(evidenceOf)
  return {
    message: found.map(({ detail }) => detail).join(' ← '),
    stackTrace: found.flatMap(({ stack }) => stack || []).join('\nCaused by: '),
    systemErrors: found.flatMap(({ systemError }) => systemError || []),
  }
}

function evidenceOf(error: NodeJS.ErrnoException) {
  // The code that threw it may have put anything there.
  const text = (key: 'name' | 'code' | 'message' | 'syscall' | 'stack') => textOf(error[key])
  const [code, message, syscall] = [text('code'), text('message'), text('syscall')]
  const ofSystem = [
    code && `errorCode=${code}`,
    syscall && `syscall=${syscall}`,
    typeof error.errno === 'number' && `errno=${error.errno}`,
  ]
  return {
    detail: [text('name'), message.includes(code) ? '' : code, message].filter(Boolean).join(' '),
    systemError: ofSystem.filter(Boolean).join(' '),
    stack: text('stack'),
  }
}

function textOf(value: unknown): string {
  return typeof value === 'string' ? value : ''
}

/** The token goes first: of a token that a cut has halved, the rest would not be recognised. */
function readable(value: unknown, token: string | undefined): string {
  const text = textOf(value)
  return (token ? text.replaceAll(token, '[redacted]') : text).slice(0, LONGEST_READ)
}

function shortAddress(address: string): string {
  const position = /(?::\d+){1,2}$/.exec(address)?.[0] ?? ''
  const url = URL.parse(address.slice(0, address.length - position.length))
  const name = url?.pathname.split('/').at(-1) ?? ''
  return SHIPPED_NAME.test(name) ? name + position : '[url]'
}

/** Not every reader of JSON takes half a character. */
function start(text: string, length: number): string {
  return text.slice(0, length).toWellFormed()
}
