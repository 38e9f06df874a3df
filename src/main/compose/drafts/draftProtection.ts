import { db } from '#main/database/sqliteDatabase.ts'
import { guarded } from '#main/foundation/failures.ts'
import { bodyStateSql } from '#main/foundation/mails/MailBodyPlaceholders.ts'
import { positiveInt } from '#main/foundation/positiveInt.ts'
import { getAccountAutocryptPreferEncrypt } from '#main/openpgp/autocrypt/AutocryptPeerDAO.ts'
import type { CryptoStatusColumns } from '#main/openpgp/shared/encryptedSource.ts'
import type { CryptoMethod } from '#main/sending/channels.ts'
import {
  cameProtectedBy,
  contentProtection,
  parseContentProtection,
} from '#main/sending/protection/confidential.ts'
import { canEncryptToSelf } from '#main/sending/protection/protect.ts'
import type { AppWindow } from '#platform/types.ts'
import type { DraftCryptoChoice, DraftProtection } from '../channels.ts'
import { parseDraftCryptoChoice } from '../shared/draftCryptoChoice.ts'
import type { DraftUpload } from '../upload/draftMessage.ts'

/**
 * A draft with content from encrypted mail, or with Encrypt switched on, never lies on the
 * server in plain. Once it has a protection, no save takes it away.
 */

interface DraftCryptoRow extends CryptoStatusColumns {
  draft_protection: unknown
  draft_crypto_choice: unknown
}

const PROTECTED =
  'SELECT pid FROM mails WHERE pid IN (SELECT value FROM json_each(?)) AND draft_protection IS NOT NULL'

const UNREAD = `SELECT 1 FROM mails WHERE pid = ? AND ${bodyStateSql('mail_body')} = 'pending'`

/** What the content of a compose window needs, whether or not it has a draft yet. */
const windowProtections = new WeakMap<AppWindow, DraftProtection>()

/** The wanted method, else the other one, else the draft stays on this device. */
export function resolveDraftProtection(save: {
  requested: CryptoMethod | null
  stored: DraftProtection | null
  accountId: number
  fromAddress: string
}): DraftProtection | null {
  const wanted = save.requested ?? save.stored
  if (!wanted) return null
  const methods: CryptoMethod[] = wanted === 'smime' ? ['smime', 'pgp'] : ['pgp', 'smime']
  const isUsable = (method: CryptoMethod) =>
    guarded(`[DraftProtection] could not look up the own ${method} key:`, () =>
      canEncryptToSelf(method, save.accountId, save.fromAddress),
    )
  return methods.find(isUsable) ?? 'device'
}

/** 'device' only says that some protection is needed, so it replaces no method. */
export function raiseWindowDraftProtection(
  window: AppWindow | null,
  protection: DraftProtection | null,
): void {
  if (!window || !protection || (protection === 'device' && windowProtections.has(window))) return
  windowProtections.set(window, protection)
}

export function windowDraftProtection(window: AppWindow | null): DraftProtection | null {
  return (window && windowProtections.get(window)) ?? null
}

/** Of one from elsewhere that no window here has saved yet, only the copy tells. */
export function storedDraftProtection(pid: number): DraftProtection | null {
  const draft = cryptoColumns(pid)
  return parseContentProtection(draft?.draft_protection) ?? cameProtectedBy(draft)
}

/** "preferred" only says that the server's copy is encrypted: the text itself needs no protection. */
export function writeDraftProtection(pid: number, protection: DraftProtection | 'preferred' | null): void {
  if (protection)
    db.prepare('UPDATE mails SET draft_protection = @protection WHERE pid = @pid').run({ pid, protection })
}

/**
 * The mail that a draft answers may have turned out to be encrypted since the last save: then the draft is protected from
 * now on. False as long as nobody has read that mail, and the draft must wait with its upload. Where encryption is
 * preferred, no server reads any draft.
 */
export function isProtectionSettled(draft: DraftUpload): boolean {
  if (draft.protection) return true
  const found = contentProtection(draft)
  if (!found && db.prepare(UNREAD).get(/<div data-quote-of="(\d+)"/.exec(draft.html)?.[1] ?? 0)) return false
  if (!found && getAccountAutocryptPreferEncrypt(draft.accountId) !== 'mutual') return true
  const protection = resolveDraftProtection({
    requested: null,
    stored: found ?? 'pgp',
    accountId: draft.accountId,
    fromAddress: draft.from.address,
  })
  if (!found && protection === 'device') return true
  draft.protection = protection
  writeDraftProtection(draft.pid, found ? protection : 'preferred')
  return true
}

export function storedDraftCryptoChoice(pid: number): DraftCryptoChoice | null {
  return parseDraftCryptoChoice(cryptoColumns(pid)?.draft_crypto_choice)
}

/** An absent choice keeps the stored one. */
export function writeDraftCryptoChoice(pid: number, raw: unknown): void {
  if (raw === undefined) return
  const choice = parseDraftCryptoChoice(raw)
  db.prepare('UPDATE mails SET draft_crypto_choice = @json WHERE pid = @pid').run({
    pid,
    json: choice && JSON.stringify(choice),
  })
}

/**
 * The server's copy of these drafts is their own text, encrypted: it must not overwrite their rows. When that can't be
 * read, each is spared.
 */
export function protectedDraftPids(pids: Iterable<number>): Set<number> {
  const asked = [...pids]
  const read = () =>
    db
      .prepare<[string], { pid: number }>(PROTECTED)
      .all(JSON.stringify(asked))
      .map(({ pid }) => pid)
  return new Set(guarded('[DraftProtection] could not look up the protected drafts:', read, asked))
}

export function isProtectedDraftContent(pid: number): boolean {
  return protectedDraftPids([pid]).size > 0
}

/** A failed read is thrown: taking it for "no protection" could put the draft on the server in plain. */
function cryptoColumns(pid: unknown): DraftCryptoRow | undefined {
  return db
    .prepare<[number | null], DraftCryptoRow>(
      `SELECT draft_protection, draft_crypto_choice, pgp_status, smime_status, crypto_content_status
       FROM mails WHERE pid = ?`,
    )
    .get(positiveInt(pid))
}
