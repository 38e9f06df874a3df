/*
 * Turns the name of a phishing finding and its evidence into a complete signal, with the id,
 * category, severity and weight taken from one table. Callers may collect signals freely, with
 * gaps where a test found nothing, and then reduce the list to one signal for each id, so that a
 * repeated finding does not add its weight twice.
 */
import type { Finding, PhishingSignal } from '../channels.ts'
import { finding } from '../findings.ts'
import type { CheckId } from '../settings.ts'

/** By the stem of their texts: id, check, severity, and what each adds to a mail's risk. */
const SIGNALS = {
  linkMismatch: ['link_display_mismatch', 'link_analysis', 'danger', 30],
  linkUserinfo: ['link_userinfo', 'link_analysis', 'danger', 30],
  linkUserinfoNoName: ['link_userinfo', 'link_analysis', 'danger', 30],
  linkShortener: ['link_shortener', 'link_analysis', 'warning', 10],
  linkIpAddress: ['link_ip_address', 'link_analysis', 'warning', 15],
  linkSuspiciousTld: ['link_suspicious_tld', 'link_analysis', 'warning', 10],
  linkCloudHosted: ['link_cloud_hosted_phishing', 'link_analysis', 'warning', 12],
  linkThrowawayHosting: ['link_throwaway_hosting', 'link_analysis', 'warning', 12],
  linkLookalike: ['link_lookalike_domain', 'link_analysis', 'warning', 20],
  linkBrandImpersonation: ['link_brand_impersonation', 'link_analysis', 'danger', 60],
  linkRecipientFragment: ['link_recipient_fragment', 'link_analysis', 'warning', 20],
  senderBrand: ['sender_brand_name', 'sender_spoof', 'danger', 35],
  senderOtherAddress: ['sender_other_address', 'sender_spoof', 'danger', 30],
  senderLookalike: ['sender_lookalike_domain', 'sender_spoof', 'warning', 30],
  senderHomograph: ['sender_homograph', 'homograph', 'danger', 50],
  riskyAttachment: ['attachment_risky', 'attachment_risk', 'warning', 20],
  disguisedAttachment: ['attachment_disguised', 'attachment_risk', 'danger', 50],
  dmarcFailed: ['auth_dmarc_failed', 'auth_failure', 'danger', 35],
  authFailed: ['auth_failed', 'auth_failure', 'warning', 15],
  firstTimeSender: ['first_time_sender', 'first_time_sender', 'info', 4],
  externalSender: ['external_sender', 'external_sender', 'info', 0],
  pressure: ['content_pressure', 'content_heuristics', 'warning', 15],
  passwordForm: ['content_password_form', 'content_heuristics', 'danger', 40],
  trackingPixels: ['tracking_pixels', 'tracking_pixels', 'info', 0],
} as const satisfies Record<string, [string, CheckId, Finding['severity'], number]>

/**
 * The stem has to be a key of the table, because the text keys are built from it. The evidence
 * goes into the signal unchanged, while params go to the texts.
 */
export function signal(
  stem: keyof typeof SIGNALS,
  evidence: string,
  params?: Record<string, string>,
): PhishingSignal {
  const [id, category, severity, weight] = SIGNALS[stem]
  // Both userinfo stems share a title and an id; only their detail texts differ.
  const titleStem = stem === 'linkUserinfoNoName' ? 'linkUserinfo' : stem
  const texts = finding(
    severity,
    `conversation.phishing.signals.${titleStem}.title`,
    `conversation.phishing.signals.${stem}.detail`,
    params,
  )
  return { id, category, weight, ...texts, evidence, dismissible: true }
}

/**
 * The order of the input decides which signal survives, so the one worth showing must come first.
 * Given linkShortener, linkUserinfoNoName and linkUserinfo, the last is dropped because it shares
 * its id with the second, and the weights come to 10 + 30 instead of 70.
 */
export function firstOfEachKind(signals: readonly (PhishingSignal | undefined)[]): PhishingSignal[] {
  const found = signals.filter(signal => signal !== undefined)
  // Groups keep the order in which their ids first appeared, and no group is empty, so a first
  // element exists.
  return [...Map.groupBy(found, ({ id }) => id).values()].map(([first]) => first!)
}
