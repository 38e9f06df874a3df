import type { MessageKey } from '#main/i18n/mainI18n.ts'
import type { CheckId } from './settings.ts'

/** In English, and by the keys under which a page finds it in the user's language. */
export interface Finding {
  severity: 'info' | 'warning' | 'danger'
  title: string
  detail: string
  titleKey: MessageKey
  detailKey: MessageKey
  detailParams?: Record<string, string>
}

export interface DkimSignatureResult {
  domain: string
  selector: string
  algorithm: string
  status: 'pass' | 'fail' | 'temperror' | 'permerror'
  reason?: string
  keysTried: number
}

export interface DkimDiscrepancy extends Finding {
  type: 'server_pass_client_fail' | 'server_fail_client_pass' | 'domain_mismatch'
}

export interface DkimVerificationResult {
  status: 'pass' | 'fail' | 'temperror' | 'unavailable'
  domain: string | null
  selector: string | null
  signatures: DkimSignatureResult[]
  /** The mail was forwarded, by its own account: the chain is not verified. */
  arcPresent: boolean
  serverResult: string | null
  serverDomain: string | null
  discrepancy: DkimDiscrepancy | null
  checkedAt: number
  reason?: string
  /** The moment in seconds against which an expiry was judged. */
  verifiedAt?: number
}

export interface BimiLookupResult {
  status: 'found' | 'not_found' | 'ineligible' | 'disabled' | 'unknown' | 'error'
  /** The sender's SVG, uninspected: show it only in an `<img>`, where it can neither run nor load anything. */
  logoDataUrl: string | null
  vmcUrl: string | null
  /** The logo comes out of a valid mark certificate. */
  verified: boolean
}

export interface PhishingSignal extends Finding {
  id: string
  category: CheckId
  weight: number
  evidence: string
  dismissible: boolean
}

export interface LinkOpenVerdict {
  signals: PhishingSignal[]
  /** The user is to be asked before the link opens. */
  confirm: boolean
  host: string | null
}

export interface PhishingAnalysisResult {
  signals: PhishingSignal[]
  riskScore: number
  riskLevel: 'safe' | 'low' | 'warning' | 'danger'
  checkedAt: number
  checksRun: CheckId[]
  /** Bodies are being downloaded: ask again later. */
  deferred?: true
}

export interface AuthenticityRequests {
  /**
   * What the check after the mail's arrival has found. With `again`, which only the user's own wish may set, it is
   * done once more: that asks the sender's DNS.
   */
  'dkim:verify': (request: { mail_pid: number; again?: boolean }) => DkimVerificationResult
  /** Has every mail verified anew when it is next asked for. */
  'dkim:invalidate-cache': () => { success: boolean; error?: string }
  /** A logo that was fetched when a mail of the brand arrived. */
  'bimi:lookup': (request: { domain: string }) => BimiLookupResult
  'phishing:analyze': (request: { mailPid: number }) => PhishingAnalysisResult
  /** The mail tells who sent the link: a proven sender may count the clicks on its own site elsewhere. */
  'phishing:check-link': (request: {
    href: string
    displayText?: string
    mailPid?: number
  }) => LinkOpenVerdict
  'phishing:invalidate-cache': () => { ok: true }
}

export interface AuthenticityEvents {
  /** The sender of a mail that arrived has been checked. */
  'sender-checked': (pid: number) => void
}
