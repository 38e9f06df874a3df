import { guarded } from '#main/foundation/failures.ts'
import { readSetting } from '#main/foundation/settings.ts'
import type { LinkOpenVerdict } from '../channels.ts'
import { authenticitySettings, phishingChecks } from '../settings.ts'
import { checkSingleLink } from './linkChecks.ts'
import { readLinkDestination } from './linkReading.ts'

/** Asked for every link that is pointed at or opened, with the text that it shows. Never throws. */
export function getLinkOpenVerdict(href: unknown, displayText?: unknown): LinkOpenVerdict {
  const harmless = { signals: [], confirm: false, host: null }
  const judge = (): LinkOpenVerdict => {
    const isOn =
      readSetting(authenticitySettings.phishingEnabled) && readSetting(phishingChecks.link_analysis)
    if (!isOn || typeof href !== 'string') return harmless
    const signals = checkSingleLink(href, typeof displayText === 'string' ? displayText : '')
    if (signals.length === 0) return harmless
    return {
      signals,
      confirm: readSetting(authenticitySettings.confirmSuspiciousLinks),
      host: readLinkDestination(href)?.host ?? null,
    }
  }
  return guarded('[phishing] link check failed:', judge, harmless)
}
