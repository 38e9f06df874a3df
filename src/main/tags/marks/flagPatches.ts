/**
 * Carry a keyword of a normalized flag list into its column of `mails`, and never clear one: a server without
 * custom keywords would bring the read-receipt request back with every sync.
 */

export function mdnSentFlagPatch(flags: unknown): { mdn_response_sent?: 1 } {
  return Array.isArray(flags) && flags.includes('$mdnsent') ? { mdn_response_sent: 1 } : {}
}

export function redirectedFlagPatch(flags: unknown): { is_redirected?: 1 } {
  const isRedirected = Array.isArray(flags) && (flags.includes('$redirected') || flags.includes('redirected'))
  return isRedirected ? { is_redirected: 1 } : {}
}
