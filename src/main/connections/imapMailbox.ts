import type { ImapFlow } from 'imapflow'
import { MAIL_FLAG_BIT_KEYWORDS } from '#main/foundation/flags/flagColors.ts'

/** What a connection says of its selected folder and its server. No function here sends a command. */

type Client = Pick<ImapFlow, 'mailbox'>

/** Paths come from LIST and are compared as they are; only INBOX has no letter case. */
export function isMailboxSelected(client: Client | null | undefined, path: unknown): boolean {
  const selected = client?.mailbox ? client.mailbox.path : undefined
  if (typeof selected !== 'string' || typeof path !== 'string' || path === '') return false
  return selected === path || (selected.toUpperCase() === 'INBOX' && path.toUpperCase() === 'INBOX')
}

export function selectedUidValidity(client: Client | null | undefined): bigint | undefined {
  const validity = client?.mailbox ? client.mailbox.uidValidity : undefined
  try {
    return validity === undefined || validity === null ? undefined : BigInt(validity)
  } catch {
    return undefined
  }
}

/** None without CONDSTORE. Rises with every change that the server pushes. */
export function selectedHighestModseq(client: Client): bigint | undefined {
  const modseq = client.mailbox ? client.mailbox.highestModseq : undefined
  return typeof modseq === 'bigint' ? modseq : undefined
}

/** The UIDVALIDITY of `path`, 0 when that is not the selected folder or has none. */
export function selectedValidityIfPath(client: Client, path: string): number {
  const validity = isMailboxSelected(client, path) ? Number(selectedUidValidity(client)) : 0
  return Number.isFinite(validity) && validity > 0 ? validity : 0
}

/** A folder without a list of permitted flags takes every flag, one with an empty list takes none. */
export function mailboxAllowsFlag(client: Client, flag: string): boolean {
  const permitted = client.mailbox ? client.mailbox.permanentFlags : undefined
  return !(permitted instanceof Set) || permitted.has('\\*') || permitted.has(flag)
}

/**
 * The keyword as the server writes it: servers compare keywords without regard to letter case and
 * keep the form that was stored first, while the client drops what it does not find exactly.
 */
export function serverKeywordSpelling(client: Client, keyword: string): string {
  if (!client.mailbox) return keyword
  const { flags, permanentFlags } = client.mailbox
  const known: unknown[] = [...(flags ?? []), ...(permanentFlags ?? [])]
  const wanted = keyword.toLowerCase()
  return (
    known.find((flag): flag is string => typeof flag === 'string' && flag.toLowerCase() === wanted) ?? keyword
  )
}

/** The keyword to store, or none when the folder does not take it. */
export function permittedKeywordSpelling(client: Client, keyword: string): string | undefined {
  const spelling = serverKeywordSpelling(client, keyword)
  return mailboxAllowsFlag(client, spelling) ? spelling : undefined
}

/** Where it is false, a flag's colour stays on this computer. */
export function mailboxTakesFlagColorBits(client: Client): boolean {
  return permittedKeywordSpelling(client, MAIL_FLAG_BIT_KEYWORDS[0]) !== undefined
}

/** What IMAP4rev2 includes without naming it. */
const REV2_FOLDED_CAPABILITIES = ['MOVE', 'UIDPLUS']

/**
 * Asked of the connection every time: its list is replaced after STARTTLS and after the login. A
 * capability that cannot be asked counts as present, which leaves the ordinary way in place.
 */
export function hasImapCapability(
  client: Partial<Pick<ImapFlow, 'capabilities' | 'enabled'>>,
  capability: string,
): boolean {
  const { capabilities, enabled } = client
  if (typeof capabilities?.has !== 'function') return true
  if (capabilities.has(capability)) return true
  if (!REV2_FOLDED_CAPABILITIES.includes(capability)) return false
  return enabled?.has('IMAP4REV2') || (capabilities.has('IMAP4rev2') && !capabilities.has('IMAP4rev1'))
}

/** Without MOVE, use `moveViaCopy`: the client's own emulation does not tell which half failed. */
export function serverSupportsMove(client: ImapFlow): boolean {
  return hasImapCapability(client, 'MOVE')
}

/** Without UIDPLUS, a plain EXPUNGE removes every message of the folder that is marked deleted. */
export function serverSupportsUidPlus(client: ImapFlow): boolean {
  return hasImapCapability(client, 'UIDPLUS')
}
