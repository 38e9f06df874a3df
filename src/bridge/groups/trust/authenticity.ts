/*
 * Allows the DKIM, BIMI, sender and phishing check channels; no methods are added.
 */
import type { Calls } from '../../calls.ts'

export function authenticityBridge({ allow }: Calls) {
  allow('dkim:verify', 'dkim:invalidate-cache', 'bimi:lookup', 'sender-checked')
  allow('phishing:analyze', 'phishing:check-link', 'phishing:invalidate-cache')
  return {}
}
