import type { Calls } from '../../calls.ts'

export function authenticityBridge({ allow }: Calls) {
  allow('dkim:verify', 'dkim:invalidate-cache', 'bimi:lookup')
  allow('phishing:analyze', 'phishing:check-link', 'phishing:invalidate-cache')
  return {}
}
