/*
 * Decides in stages whether a mail's read receipt is sent, asked about or ignored. A parsed header
 * is first reduced to one plain address, or to null if it is ambiguous. The facts about the mail
 * then give a verdict, which is combined with the user's setting to give an action, and that
 * action is checked against the mode of the answer. Nothing here keeps state or sends anything, so
 * the caller must supply current facts each time.
 */
import { isBimiAuthEligible, type StoredAuthResults } from '#main/authenticity/shared/bimiEligibility.ts'
import { displayedSenderAddress } from '#main/foundation/addresses/displayTexts.ts'
import type { ReceiptMode, ReceiptRequestState } from '../channels.ts'

/**
 * Whether a request for a read receipt is answered. The sender writes that header, so it can
 * name a third party, a whole list, or an address that only looks like the sender's.
 */

export const MAX_RECEIPT_HEADER_LENGTH = 1000
const MAX_ADDRESS_LENGTH = 254
/**
 * Counted from 0 at the top: a group and a group inside it are opened, while a third level yields
 * null and so spoils the whole header.
 */
const MAX_GROUP_DEPTH = 1
const NO_RECEIPT_ROLES = ['junk', 'spam', 'trash', 'sent', 'drafts']

const LOCAL_PART = /^[^\s\u0000-\u001f\u007f()<>[\]:;@\\,"]+$/
const DOMAIN_LABEL = /^(?!-)[\p{L}\p{N}-]+(?<!-)$/u

export type ReceiptBehavior = 'ask' | 'never' | 'always'

export interface ReceiptFacts {
  requested?: string | null
  responseSent?: unknown
  mailFrom?: unknown
  folderRole?: string | null
  isBounce?: unknown
  isReadReceipt?: unknown
  isFromBlockedSender?: unknown
  ownAddresses?: Iterable<string>
  auth?: StoredAuthResults
}

export interface ReceiptVerdict {
  /** "auto": the receipt may go out without asking. */
  verdict: 'none' | 'ask' | 'auto'
  /**
   * Null whenever the verdict is "none", so a refused request passes on no target.
   */
  address: string | null
  sender: string | null
  reason:
    | 'no-request'
    | 'answered'
    | 'folder'
    | 'report'
    | 'blocked-sender'
    | 'own-address'
    | 'other-address'
    | 'sender-unverified'
    | null
}

/** In lower case; null for anything that a server could read as more than one plain address. */
export function plainReceiptAddress(value: unknown): string | null {
  if (typeof value !== 'string') return null
  const address = value.trim().toLowerCase()
  const at = address.lastIndexOf('@')
  // An index below 1 covers both a missing @ and an empty local part. With two @ signs the first
  // falls into the local part, which the pattern refuses.
  if (at < 1 || address.length > MAX_ADDRESS_LENGTH || !LOCAL_PART.test(address.slice(0, at))) return null
  const labels = address.slice(at + 1).split('.')
  return labels.length > 1 && labels.every(label => DOMAIN_LABEL.test(label)) ? address : null
}

/** The one address that a parsed Disposition-Notification-To header names; null in any doubt. */
export function receiptAddressOfEntries(entries: unknown): string | null {
  // Repeats collapse, but null counts as a member: one good address beside a doubtful entry makes
  // two, hence null.
  const found = new Set(Array.isArray(entries) ? addressesOf(entries, 0) : [])
  return found.size === 1 ? [...found][0]! : null
}

/** Null stands for an entry that is in doubt. */
function addressesOf(entries: unknown[], depth: number): (string | null)[] {
  return entries.flatMap(entry => {
    const fields = (entry ?? {}) as { name?: unknown; address?: unknown; group?: unknown }
    if (Array.isArray(fields.group))
      return depth > MAX_GROUP_DEPTH ? [null] : addressesOf(fields.group, depth + 1)
    const name = String(fields.name ?? '')
      .trim()
      .toLowerCase()
    const given = String(fields.address ?? '').trim()
    const address = plainReceiptAddress(given)
    // A display name that shows a different address than the real one would mislead the user.
    if (name.includes('@') && name !== address) return [null]
    return given ? [address] : []
  })
}

export function judgeReceiptRequest(facts: ReceiptFacts): ReceiptVerdict {
  const address = plainReceiptAddress(facts.requested)
  const sender = displayedSenderAddress(facts.mailFrom)?.trim().toLowerCase() || null
  const refusal = address ? reasonToIgnore(facts, address) : 'no-request'
  if (refusal) return { verdict: 'none', address: null, sender, reason: refusal }
  // Both sides are trimmed and in lower case by now. Past this line the address is the sender's
  // own, so the authentication check below speaks for both.
  if (address !== sender) return { verdict: 'ask', address, sender, reason: 'other-address' }
  if (!isBimiAuthEligible(facts.auth, address))
    return { verdict: 'ask', address, sender, reason: 'sender-unverified' }
  return { verdict: 'auto', address, sender, reason: null }
}

function reasonToIgnore(facts: ReceiptFacts, address: string): ReceiptVerdict['reason'] {
  // Flags may come as booleans, numbers or text; other values, such as 'true' or 2, count as
  // unset.
  const isSet = (flag: unknown) => flag === true || flag === 1 || flag === '1'
  // Without its backslash, "\Sent" matches "sent" in the list.
  const role = (facts.folderRole ?? '').replaceAll('\\', '').trim().toLowerCase()
  if (isSet(facts.responseSent)) return 'answered'
  if (NO_RECEIPT_ROLES.includes(role)) return 'folder'
  if (isSet(facts.isBounce) || isSet(facts.isReadReceipt)) return 'report'
  if (isSet(facts.isFromBlockedSender)) return 'blocked-sender'
  return [...(facts.ownAddresses ?? [])].some(own => own.trim().toLowerCase() === address)
    ? 'own-address'
    : null
}

/**
 * An unknown or missing value becomes "ask", so it can't cause a receipt to go out unasked.
 */
export function normalizeReceiptBehavior(value: unknown): ReceiptBehavior {
  return value === 'never' || value === 'always' ? value : 'ask'
}

export function receiptAction(
  verdict: ReceiptVerdict['verdict'],
  behavior: ReceiptBehavior,
): ReceiptRequestState['action'] {
  if (verdict === 'none' || behavior === 'never') return 'none'
  // "always" covers only "auto" verdicts; a foreign or unverified address still leads to a
  // question.
  return verdict === 'auto' && behavior === 'always' ? 'send' : 'ask'
}

export function mayAnswerReceiptRequest(
  verdict: ReceiptVerdict['verdict'],
  behavior: ReceiptBehavior,
  mode: ReceiptMode,
): boolean {
  const action = receiptAction(verdict, behavior)
  // An automatic answer needs "send"; any other mode also passes with "ask", but not with "none".
  return mode === 'automatic' ? action === 'send' : action !== 'none'
}
