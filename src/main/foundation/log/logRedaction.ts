import { homedir } from 'node:os'
import { inspect, types } from 'node:util'
import { CREDENTIAL_SECRET_KEYS } from '../records/MailAccountCredentials.ts'

/**
 * What may reach the log file, which people send along with support requests
 * unedited. Secrets in texts are replaced, and objects become one bounded line
 * with their sensitive fields blanked. It catches what call sites overlook:
 * handing a secret to the log stays a defect of the call site. Mail addresses are
 * masked wherever they stand, as servers put them into their answers, and so are
 * the names of servers and folders in the errors that name them. Elsewhere, folder
 * names have no form to be known by, so call sites pass them through `maskName`.
 */

const REDACTED = '[REDACTED]'
const UNLOGGABLE = '[unloggable]'

const MAX_DEPTH = 4
const MAX_KEYS = 30
const MAX_ITEMS = 20
const MAX_NESTED_STRING = 500
const MAX_TOP_LEVEL_STRING = 4000
/** Text beyond this is cut before the rules run, which keeps one log call cheap whatever it is given. */
const MAX_SCANNED_STRING = 4 * MAX_TOP_LEVEL_STRING
const PACKAGED_STACK_LINES = 5

interface RedactionOptions {
  /** Keeps only the first lines of an error's stack. */
  truncateStacks?: boolean
}

/** The arguments of one log call as they are written: texts and plain values, in the same order. */
export function redactLogArgs(args: readonly unknown[], options: RedactionOptions = {}): unknown[] {
  return args.map(arg => {
    try {
      return redactArgument(arg, options)
    } catch {
      return UNLOGGABLE
    }
  })
}

/** A folder name, address or account name for a log line: "INBOX" gives "IN*OX". */
export function maskName(name: string | null | undefined): string {
  if (!name) return '***'
  if (name.length <= 4) return name
  return name.slice(0, 2) + '*'.repeat(Math.min(name.length - 4, 5)) + name.slice(-2)
}

// ── Texts ───────────────────────────────────────────────────────────────

/** A private key in PEM or OpenPGP armour, also one that was cut off before its end. */
const PRIVATE_KEY =
  /-----BEGIN [A-Z ]*PRIVATE KEY(?: BLOCK)?-----[\s\S]*?(?:-----END [A-Z ]*PRIVATE KEY(?: BLOCK)?-----|$)/g
const AUTH_SCHEME = /\b(Bearer|Basic)\s+[^\s"'`,;<>(){}[\]]{8,}/gi
/** Tokens known by their form: JSON Web Tokens, and the prefixes that the services publish. */
const KNOWN_TOKENS = [
  /(?:\b|(?<=%[\dA-F]{2}))eyJ[\w-]{8,}\.[\w-]{8,}\.[\w-]*/gi,
  /(?:\b|(?<=%[\dA-F]{2}))ya29\.[\w.-]{10,}/g,
  /(?:\b|(?<=%[\dA-F]{2}))1(?:\/\/|%2F%2F)[\w-]{20,}/gi,
  /(?:\b|(?<=%[\dA-F]{2}))(?:GOCSPX-|ntn_|secret_|ATATT|ATTA)[\w=-]{20,}/g,
]
const AUTHORIZATION_CODE = /([?&#]code=)[^\s&"']+/gi
const AUTH_COMMAND = /\b(AUTH(?:ENTICATE)?\s+(?:PLAIN|XOAUTH2|OAUTHBEARER|LOGIN)\s+)\S+/g
const LOGIN_COMMAND = /\b(LOGIN\s+(?:"(?:\\.|[^"\\])*"|\S+)\s+)(?:"(?:\\.|[^"\\])*"|\S+)/g
const URL_PASSWORD = /(:\/\/[^\s/:]*:)[^\s/]+@/g
const MAIL_ADDRESS =
  /(?<![^\s<>()"'`,;:=[\]{}/\\|])[^\s<>()"'`,;:=[\]{}/\\|@]{1,128}@(?:[\p{L}\p{N}-]{1,63}\.){1,8}\p{L}[\p{L}\p{N}-]{1,62}/gu
/** In the errors of name look-ups and certificates. */
const SERVER_NAME = /\b((?:getaddrinfo|query[A-Z]\w*) E[A-Z]+ |Host: |DNS:)([\w*-]+(?:\.[\w-]+)+)/g
const MISSING_FOLDER =
  /\b((?:unknown mailbox|(?:mailbox|folder) (?:does(?:n't| not) exist|not found|already exists)): )([^\n'"`]+?)(?= \(|['"`\n]|$)/gi
/** Its path holds the user's name; a system user may have none. */
const HOME = homedir().length > 1 ? homedir() : '~'
const RAW_KEY = /\b[\dA-F]{64}\b/gi

/** A text without the secrets that can be told by their form or by the name in front of them. */
function redactLogString(text: string): string {
  let result = text.replace(PRIVATE_KEY, REDACTED).replace(AUTH_SCHEME, `$1 ${REDACTED}`)
  for (const token of KNOWN_TOKENS) result = result.replace(token, REDACTED)
  return redactNamedValues(result)
    .replace(AUTHORIZATION_CODE, `$1${REDACTED}`)
    .replace(AUTH_COMMAND, `$1${REDACTED}`)
    .replace(LOGIN_COMMAND, `$1${REDACTED}`)
    .replace(URL_PASSWORD, `$1${REDACTED}@`)
    .replace(MAIL_ADDRESS, maskName)
    .replace(SERVER_NAME, (_, before, name) => before + maskName(name))
    .replace(MISSING_FOLDER, (_, before, name) => before + maskName(name))
    .replace(RAW_KEY, REDACTED)
    .replaceAll(HOME, '~')
}

/** A name and what separates it from its value in JSON, query strings, headers and dumped objects. */
const NAME_AND_SEPARATOR = /(?<![\w-])([\w-]+)(?:\\*["'`])?\]?\s*(?:=>|[:=]|%3[AD])\s*/gi
const OPENING_QUOTE = /\\*["'`]/y
/** A backslash ends it only in front of a quote: there, JSON stands inside JSON. */
const UNQUOTED_VALUE = /(?:\\(?!\\*["'])|[^\s&"',;})\]\\])+/y
/** As in "findCredentials: no password found", which would else say the opposite. */
const IS_MESSAGE = /^(?:no|error|found|failed)$/i
const REST_OF_LINE = /[^\r\n]+/y
const SCHEME_WORD = /[a-z][\w-]* +(?=\S)/iy

function redactNamedValues(text: string): string {
  let result = ''
  let copied = 0
  NAME_AND_SEPARATOR.lastIndex = 0
  for (let match = NAME_AND_SEPARATOR.exec(text); match; match = NAME_AND_SEPARATOR.exec(text)) {
    const name = match[1] ?? ''
    const value = isSensitiveKey(name) ? findValue(text, NAME_AND_SEPARATOR.lastIndex, name) : null
    if (!value) continue
    result += text.slice(copied, value.start) + REDACTED
    copied = value.end
    NAME_AND_SEPARATOR.lastIndex = value.end
  }
  return result + text.slice(copied)
}

interface Span {
  start: number
  end: number
}

function findValue(text: string, from: number, name: string): Span | null {
  const quote = matchAt(OPENING_QUOTE, text, from)
  let start = from + quote.length
  // The scheme tells a reader how a sign-in was tried.
  if (/authorization$/i.test(name)) start += matchAt(SCHEME_WORD, text, start).length
  if (text.startsWith(REDACTED, start)) return null
  if (quote) return { start, end: endOfQuoted(text, start, quote) }
  const isHeaderLine = /^(?:proxy-)?authorization$|^(?:set-)?cookie$/i.test(name)
  const value = matchAt(isHeaderLine ? REST_OF_LINE : UNQUOTED_VALUE, text, start)
  return value && !IS_MESSAGE.test(value) ? { start, end: start + value.length } : null
}

/**
 * Where a quoted value ends: at its closing quote, or with the line when there
 * is none (the text was cut). JSON inside JSON has backslashes before its quotes.
 */
function endOfQuoted(text: string, start: number, opening: string): number {
  const depth = opening.length - 1
  let backslashes = 0
  for (let at = start; at < text.length; at++) {
    const character = text.charAt(at)
    if (character === '\n' || character === '\r') return at
    if (character === opening.at(-1)) {
      if (depth === 0 && backslashes % 2 === 0) return at
      if (depth > 0 && backslashes <= depth) return at - backslashes
    }
    backslashes = character === '\\' ? backslashes + 1 : 0
  }
  return text.length
}

function matchAt(pattern: RegExp, text: string, at: number): string {
  pattern.lastIndex = at
  return pattern.exec(text)?.[0] ?? ''
}

function redactAndCut(text: string, max: number): string {
  const unscanned = Math.max(0, text.length - MAX_SCANNED_STRING)
  const redacted = redactLogString(unscanned > 0 ? text.slice(0, MAX_SCANNED_STRING) : text)
  const cut = Math.max(0, redacted.length - max) + unscanned
  return cut > 0 ? `${redacted.slice(0, max)}... [truncated ${cut} chars]` : redacted
}

// ── Sensitive names ─────────────────────────────────────────────────────

const SENSITIVE_KEY_EXACT: ReadonlySet<string> = new Set([
  'pass',
  'pwd',
  ...CREDENTIAL_SECRET_KEYS.map(normalizeKey),
])
const SENSITIVE_KEY_PART =
  /password|passwd|passphrase|secret|token|authorization|cookie|apikey|privatekey|codeverifier|recoverykey|dbkey|encryptionkey|credential/

const SERVER_KEYS: ReadonlySet<string> = new Set(['host', 'hostname', 'servername'])

function normalizeKey(name: string): string {
  return name.toLowerCase().replace(/[-_]/g, '')
}

function isSensitiveKey(name: string): boolean {
  const normalized = normalizeKey(name)
  return SENSITIVE_KEY_EXACT.has(normalized) || SENSITIVE_KEY_PART.test(normalized)
}

function redactUnderSensitiveKey(name: string, value: unknown): unknown {
  if (value === null || value === undefined || value === '' || typeof value === 'boolean') return value
  if (typeof value === 'number' || typeof value === 'bigint') return /len/i.test(name) ? REDACTED : value
  return REDACTED
}

// ── Values ──────────────────────────────────────────────────────────────

function redactArgument(arg: unknown, options: RedactionOptions): unknown {
  if (typeof arg === 'string') return redactAndCut(arg, MAX_TOP_LEVEL_STRING)
  if (typeof arg === 'bigint' || typeof arg === 'symbol') return String(arg)
  const value = redactValue(arg, options, 0, new Set())
  return typeof value === 'object' && value !== null ? inspectPlain(value) : value
}

/** A plain, bounded copy. `path` holds the objects being walked, from the argument down to this one. */
function redactValue(value: unknown, options: RedactionOptions, depth: number, path: Set<object>): unknown {
  if (typeof value === 'string') return redactAndCut(value, MAX_NESTED_STRING)
  if (typeof value === 'bigint') return `${value}n`
  if (typeof value === 'symbol') return String(value)
  if (typeof value === 'function') return `[Function ${value.name || 'anonymous'}]`
  if (typeof value !== 'object' || value === null) return value
  if (path.has(value)) return '[Circular]'
  if (ArrayBuffer.isView(value)) return `[Buffer ${value.byteLength} bytes]`
  if (types.isAnyArrayBuffer(value)) return `[ArrayBuffer ${value.byteLength} bytes]`
  if (value instanceof Date) return Number.isNaN(value.getTime()) ? 'Invalid Date' : value.toISOString()
  if (value instanceof RegExp) return String(value)
  path.add(value)
  try {
    if (isError(value)) return formatError(value, options, depth, path)
    if (depth >= MAX_DEPTH) return Array.isArray(value) ? '[Array]' : '[Object]'
    return redactContents(value, options, depth + 1, path)
  } finally {
    path.delete(value)
  }
}

function redactContents(value: object, options: RedactionOptions, depth: number, path: Set<object>): unknown {
  if (Array.isArray(value) || value instanceof Set) return redactItems([...value], options, depth, path)
  if (!(value instanceof Map)) {
    const names = Object.keys(value)
    return recordOf(names, name => redactProperty(value, name, options, depth, path))
  }
  const entries = new Map([...value].map(([key, entry]) => [String(key), entry]))
  return recordOf([...entries.keys()], name =>
    isSensitiveKey(name)
      ? redactUnderSensitiveKey(name, entries.get(name))
      : redactValue(entries.get(name), options, depth, path),
  )
}

function redactItems(
  items: unknown[],
  options: RedactionOptions,
  depth: number,
  path: Set<object>,
): unknown[] {
  const shown = items.slice(0, MAX_ITEMS).map((item, index) => {
    // Raw headers are flat lists of names and values.
    const name = items[index - 1]
    const isNamed = typeof name === 'string' && /^[\w-]+$/.test(name) && isSensitiveKey(name)
    return isNamed ? redactUnderSensitiveKey(name, item) : redactValue(item, options, depth, path)
  })
  return items.length > MAX_ITEMS ? [...shown, `… ${items.length - MAX_ITEMS} more`] : shown
}

function recordOf(names: string[], fieldOf: (name: string) => unknown): object {
  const fields = names.slice(0, MAX_KEYS).map((name): [string, unknown] => [name, fieldOf(name)])
  if (names.length > MAX_KEYS) fields.push(['…', `${names.length - MAX_KEYS} more`])
  return Object.fromEntries(fields)
}

function redactProperty(
  holder: object,
  name: string,
  options: RedactionOptions,
  depth: number,
  path: Set<object>,
): unknown {
  let value: unknown
  try {
    value = (holder as Record<string, unknown>)[name]
  } catch {
    return '[Threw]'
  }
  if (SERVER_KEYS.has(name) && typeof value === 'string' && /[a-z]\w*$/i.test(value)) return maskName(value)
  return isSensitiveKey(name)
    ? redactUnderSensitiveKey(name, value)
    : redactValue(value, options, depth, path)
}

/** The stack, then the error's further fields and its cause as one line. */
function formatError(error: Error, options: RedactionOptions, depth: number, path: Set<object>): string {
  let head = headOf(error)
  if (options.truncateStacks) head = head.split('\n', PACKAGED_STACK_LINES).join('\n')
  head = redactAndCut(head, MAX_TOP_LEVEL_STRING)

  const names = Object.keys(error).slice(0, MAX_KEYS)
  const fields = names
    .filter(name => !['stack', 'message', 'name'].includes(name))
    .map((name): [string, unknown] => [name, redactProperty(error, name, options, depth + 1, path)])
  if (error.cause !== undefined && !names.includes('cause')) {
    fields.push(['cause', redactValue(error.cause, options, depth + 1, path)])
  }
  const text = fields.length > 0 ? `${head} ${inspectPlain(Object.fromEntries(fields))}` : head
  return withoutCommandArguments(text, error)
}

/** A refused IMAP command names folders or what was searched for, and the server's answer repeats it. */
function withoutCommandArguments(text: string, error: Error): string {
  const { response, cause, executedCommand } = error as Error & Record<string, unknown>
  const commands = [executedCommand, Object(response).executedCommand, Object(cause).executedCommand]
  const names = commands
    .filter(command => typeof command === 'string')
    .flatMap(command => [...command.slice(0, MAX_NESTED_STRING).matchAll(COMMAND_ARGUMENT)])
    .map(([, quoted, atom]) => quoted ?? atom ?? '')
    .filter(name => name.length > 4 && !IMAP_WORD.test(name))
  return [...new Set(names)].reduce((masked, name) => masked.replaceAll(name, maskName(name)), text)
}

const COMMAND_ARGUMENT = /"((?:\\.|[^"\\])+)"|([^\s()"]+)/g
const IMAP_WORD =
  /^(?:[\d:*,]+|INBOX|SELECT|EXAMINE|CREATE|DELETE|RENAME|SUBSCRIBE|UNSUBSCRIBE|STATUS|APPEND|SEARCH|FETCH|STORE|EXPUNGE|HEADER|MESSAGES|UIDNEXT|UIDVALIDITY)$/

function headOf(error: Error): string {
  try {
    if (typeof error.stack === 'string' && error.stack !== '') return error.stack
    return `${error.name}: ${error.message}`
  } catch {
    return 'Error'
  }
}

function isError(value: object): value is Error {
  return value instanceof Error || types.isNativeError(value)
}

/** One line. Nothing is left out: the walk has bounded everything already. */
function inspectPlain(value: object): string {
  return inspect(value, {
    depth: MAX_DEPTH + 2,
    compact: true,
    breakLength: Number.POSITIVE_INFINITY,
    maxStringLength: null,
    maxArrayLength: null,
  })
}
