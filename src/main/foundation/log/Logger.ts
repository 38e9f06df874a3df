import { join } from 'node:path'
import { settings } from '../settings.ts'
import { createLogFile, type LogFile } from './logFile.ts'
import { redactLogArgs } from './logRedaction.ts'

/**
 * The main process's log: `main.log`, one line a message. Once start-up has
 * called `startLog` and `overrideConsole`, every console message of the main
 * process lands there, with the secrets taken out (`logRedaction.ts`).
 */

/** Most severe first. */
const LEVELS = ['error', 'warn', 'info', 'verbose', 'debug'] as const
type Level = (typeof LEVELS)[number]

/** The console as it was before `overrideConsole`. */
const standardStreams = { error: console.error, warn: console.warn, info: console.info }

let file: LogFile | null = null
let logsPath = ''
let isPackaged = false
let fileThreshold: Level = 'info'

/** Opens the log. Needs the settings store; a log folder that cannot be written is no failure. */
export function startLog(options: { logsPath: string; isPackaged: boolean }): void {
  logsPath = options.logsPath
  isPackaged = options.isPackaged
  file = createLogFile(join(logsPath, 'main.log'))
  updateLogLevel()
}

/** The user's switch; without one, on in development builds. Read again on every call. */
export function isDebugLoggingEnabled(): boolean {
  try {
    const enabled = settings().get('appSettings.logging.enableDebugLogs')
    return typeof enabled === 'boolean' ? enabled : !isPackaged
  } catch {
    return !isPackaged
  }
}

/** To be called after the user changed the switch. */
export function updateLogLevel(): void {
  fileThreshold = isDebugLoggingEnabled() ? 'debug' : 'info'
}

/** Sends the console of this process into the log. Arguments pass as they are: the redaction turns them into text. */
export function overrideConsole(): void {
  console.log = (...args: unknown[]) => write('info', args)
  console.info = (...args: unknown[]) => write('info', args)
  console.error = (...args: unknown[]) => write('error', args)
  console.warn = (...args: unknown[]) => write('warn', args)
  console.debug = (...args: unknown[]) => logger.debug(...args)
}

export const logger = {
  error: (...args: unknown[]) => write('error', args),
  warn: (...args: unknown[]) => write('warn', args),
  info: (...args: unknown[]) => write('info', args),
  debug: (...args: unknown[]) => {
    if (isDebugLoggingEnabled()) write('debug', args)
  },
  /** Development builds only. */
  verbose: (...args: unknown[]) => {
    if (!isPackaged) write('verbose', args)
  },
  getLogsPath: () => logsPath,
  /** For an error dialog; not redacted, so never for the log. */
  getUserFriendlyError: (error: unknown): string => {
    const message = messageOf(error)
    const stack = stackOf(error)
    return isPackaged || !stack ? message : `${message}\n\nStack trace:\n${stack.slice(0, 500)}`
  },
  getFullErrorDetails: (error: unknown): string => {
    const stack = stackOf(error)
    return stack ? `${messageOf(error)}\n${stack}` : messageOf(error)
  },
}

function write(level: Level, args: readonly unknown[]): void {
  const isForFile = file !== null && LEVELS.indexOf(level) <= LEVELS.indexOf(fileThreshold)
  if (!isForFile && isPackaged) return
  const text = redactLogArgs(args, { truncateStacks: isPackaged }).map(String).join(' ')
  const now = new Date()
  const time = [now.getHours(), now.getMinutes(), now.getSeconds()].map(twoDigits).join(':')
  if (isForFile) {
    const day = [now.getFullYear(), twoDigits(now.getMonth() + 1), twoDigits(now.getDate())].join('-')
    const milliseconds = String(now.getMilliseconds()).padStart(3, '0')
    file?.append(`[${day} ${time}.${milliseconds}] [${level}] ${text}\n`)
  }
  if (!isPackaged) {
    const print = level === 'error' || level === 'warn' ? standardStreams[level] : standardStreams.info
    print(`[${time}] [${level}] ${text}`)
  }
}

function messageOf(error: unknown): string {
  if (!error) return 'Unknown error'
  if (typeof error === 'string') return error
  try {
    return String((error as { message?: unknown }).message || error) || 'Unknown error'
  } catch {
    return 'Unknown error'
  }
}

function stackOf(error: unknown): string {
  const stack = typeof error === 'object' && error !== null ? (error as { stack?: unknown }).stack : undefined
  return typeof stack === 'string' ? stack : ''
}

function twoDigits(number: number): string {
  return String(number).padStart(2, '0')
}
