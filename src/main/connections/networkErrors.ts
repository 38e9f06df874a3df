import { codeOf } from '#main/foundation/failures.ts'
import { isObject, textOf } from './errorFields.ts'

/** Codes that always mean the network, whatever the message says. */
const NETWORK_ERROR_CODES = new Set([
  'ECONNRESET',
  'EPIPE',
  'ETIMEDOUT',
  'ECONNREFUSED',
  'ENOTFOUND',
  'EAI_AGAIN',
  'ENETUNREACH',
  'EHOSTUNREACH',
  'ECONNABORTED',
  'NOCONNECTION',
  // The server wants the client to slow down; waiting helps, as it does with the network.
  'ETHROTTLE',
])

/** Codes of wrapping layers: a refused connect and a refused certificate share them and differ in wording. */
const WRAPPER_ERROR_CODES = new Set([
  'EDNS',
  'ESOCKET',
  'ECONNECTION',
  'ECONNECTIONCLOSED',
  'ETIMEOUT',
  'CONNECT_TIMEOUT',
  'GREETING_TIMEOUT',
  'UPGRADE_TIMEOUT',
  'NOMAILBOXSELECTED',
])

const NON_NETWORK_PATTERNS = [
  'authentication',
  'auth failed',
  'login failed',
  'invalid credentials',
  'permission denied',
  'certificate',
  'command timeout',
]

const NETWORK_ERROR_PATTERNS = [
  'socket timeout',
  'timed out',
  'socket hang up',
  'connection closed unexpectedly',
  'connection lost',
  'read econnreset',
  'write econnreset',
  'network error',
  'network is unreachable',
  'no internet',
]

/**
 * Whether work that failed this way waits for the network and is tried again; any other
 * failure is a refusal and is reported. An error class that must never count as a network
 * failure carries no `code`: a code outranks the message.
 */
export function isNetworkError(error: unknown): boolean {
  if (error === null || error === undefined) return false
  const code = codeOf(error).toUpperCase()
  if (NETWORK_ERROR_CODES.has(code)) return true
  const message = messageOf(error).toLowerCase()
  if (NON_NETWORK_PATTERNS.some(pattern => message.includes(pattern))) return false
  if (WRAPPER_ERROR_CODES.has(code)) return true
  return NETWORK_ERROR_PATTERNS.some(pattern => message.includes(pattern))
}

function messageOf(error: unknown): string {
  return isObject(error) ? textOf(error.message) : String(error)
}

/** Being out of reach is an everyday thing, and stands in the log as a warning only. */
export function logConnectionFailure(text: string, error: unknown): void {
  console[isNetworkError(error) ? 'warn' : 'error'](text, error)
}
