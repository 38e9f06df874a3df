/*
 * Tells from a sender address or a subject alone, in English and German wording, whether a mail
 * looks like a delivery report or a read receipt. The functions keep no state and read no body, so
 * their answers are hints.
 */
import { hasForwardPrefix, hasReplyPrefix, normalizeSubjectInput } from '#main/mime/shared/subjectPrefix.ts'

const DELIVERY_SENDER =
  /^(?:(?:mailer-daemon|postmaster|mail[_-]?delivery[_-]?(?:system|subsystem)?|bounces?|returned[_-]?mail)@|noreply@.*bounce)/i

const BOUNCE_SUBJECT_PHRASES = [
  'undeliverable',
  'mail delivery failed',
  'delivery status notification',
  'returned mail',
  'failure notice',
  'delivery failure',
  'nicht zustellbar',
  'unzustellbar',
  'zustellung fehlgeschlagen',
  'mail system error',
  'could not be delivered',
  'user unknown',
  'mailbox not found',
  'address rejected',
  'recipient rejected',
]

/**
 * "Not read:" matches here too; only isUnreadSubject tells it from "Read:".
 */
const READ_RECEIPT_SUBJECTS = [
  /^(?:not\s+)?read\s*:/i,
  /^(?:nicht\s+)?gelesen\s*:/i,
  /^(?:disposition notification|return receipt|lesebestätigung|empfangsbestätigung)\b/i,
]

export function isMailerDaemonAddress(address: string): boolean {
  return /^mailer-daemon@/i.test(address.trim())
}

export function isDeliverySenderAddress(address: string): boolean {
  return DELIVERY_SENDER.test(address.trim())
}

/** A person's reply to a report, or a forward of one, is no report. */
export function isBounceSubject(subject: string | null | undefined): boolean {
  const text = normalizeSubjectInput(subject)
  if (hasReplyPrefix(text) || hasForwardPrefix(text)) return false
  // Only the subject is lowered, so a phrase with a capital would never match.
  return BOUNCE_SUBJECT_PHRASES.some(phrase => text.toLowerCase().includes(phrase))
}

export function isUnreadSubject(subject: string | null | undefined): boolean {
  return /^(?:not\s+read|nicht\s+gelesen)\s*:/i.test(normalizeSubjectInput(subject))
}

export function isReadReceiptFromSubject(subject: string | null | undefined): boolean {
  const text = normalizeSubjectInput(subject)
  return READ_RECEIPT_SUBJECTS.some(pattern => pattern.test(text))
}
