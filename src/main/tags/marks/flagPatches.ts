/**
 * The columns of `mails` that follow from the keywords of a normalized flag list. None is ever cleared: a server without
 * custom keywords would bring the read-receipt request back with every sync.
 */
export function markColumnsOf(flags: readonly string[]): { mdn_response_sent?: 1; is_redirected?: 1 } {
  const isRedirected = flags.includes('$redirected') || flags.includes('redirected')
  return {
    ...(flags.includes('$mdnsent') && { mdn_response_sent: 1 }),
    ...(isRedirected && { is_redirected: 1 }),
  }
}
