/**
 * The only two hosts at which a local mail bridge may be reached. They are judged
 * exactly as they go to the socket, without trimming or folding: anything else,
 * `localhost` and `[::1]` among it, is resolved as a name and could be answered
 * with a foreign address.
 */
export function isLoopbackHost(host: unknown): boolean {
  return host === '127.0.0.1' || host === '::1'
}

export function isProtonBridgeProvider(provider: unknown): boolean {
  return String(provider ?? '').toLowerCase() === 'protonmail'
}

export function isLocalProtonBridge(provider: unknown, host: unknown): boolean {
  return isProtonBridgeProvider(provider) && isLoopbackHost(host)
}
