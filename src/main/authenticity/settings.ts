/*
 * Declares the user's switches for sender authenticity and phishing, each with its storage key and
 * default.
 */
import { setting } from '#main/foundation/settings.ts'

export const authenticitySettings = {
  showBrandLogos: setting('privacy.showBrandLogos', true),
  phishingEnabled: setting('phishing.enabled', true),
  confirmSuspiciousLinks: setting('phishing.confirmSuspiciousLinks', true),
}

/**
 * The external sender check is the only one that is off by default.
 */
export const phishingChecks = {
  sender_spoof: setting('phishing.checks.sender_spoof', true),
  link_analysis: setting('phishing.checks.link_analysis', true),
  attachment_risk: setting('phishing.checks.attachment_risk', true),
  auth_failure: setting('phishing.checks.auth_failure', true),
  homograph: setting('phishing.checks.homograph', true),
  first_time_sender: setting('phishing.checks.first_time_sender', true),
  external_sender: setting('phishing.checks.external_sender', false),
  content_heuristics: setting('phishing.checks.content_heuristics', true),
  tracking_pixels: setting('phishing.checks.tracking_pixels', true),
  dkim_discrepancy: setting('phishing.checks.dkim_discrepancy', true),
}

/**
 * Taken from the keys above, so a new check needs only its entry there, and renaming one breaks
 * the compilation of signals that still use the old name as their category.
 */
export type CheckId = keyof typeof phishingChecks
