import { db } from '#main/database/sqliteDatabase.ts'
import { positiveInt } from '#main/foundation/positiveInt.ts'
import { plainMessageId } from '#main/identity/storedId.ts'
import { type CryptoStatusColumns, encryptedSourceOf } from '#main/openpgp/shared/encryptedSource.ts'
import type { ContentProtection, ContentReferences } from '../channels.ts'

/**
 * The one answer to how protected the content of a mail is, for the window that opens on it, the drafts that it
 * saves, and every way by which it leaves. A failed read is thrown: taking it for "came in plain" would leak the text.
 */

interface ContentRow extends CryptoStatusColumns {
  message_id: string | null
  in_reply_to: string | null
  draft_protection: unknown
}

const ROW = `
  SELECT message_id, in_reply_to, draft_protection, pgp_status, smime_status, crypto_content_status
  FROM mails WHERE pid = ?`

/**
 * In every account: the sender may have changed since, and any encrypted copy says what the content was. So does any
 * mail that shares the Message-ID, which is all that a draft's header names.
 */
const COPIES = `
  SELECT pgp_status, smime_status, crypto_content_status FROM mails
  WHERE (message_id = @id OR (message_id > @id || '__' AND message_id < @id || '__~'))
    AND COALESCE(pgp_status, smime_status, crypto_content_status) IS NOT NULL
  LIMIT 20`

/** The method where it is known, 'device' where only the need is, and null for content that nothing has protected. */
export function contentProtection(content: ContentReferences): ContentProtection | null {
  const [draft, source] = [content.draftPid, content.sourcePid].map(pid =>
    db.prepare<[number | null], ContentRow>(ROW).get(positiveInt(pid)),
  )
  const found = [
    parseContentProtection(draft?.draft_protection),
    ...[
      ...[draft, source],
      ...[source?.message_id, content.inReplyTo || draft?.in_reply_to, content.forwardedOf].flatMap(copiesOf),
    ].map(cameProtectedBy),
  ]
  return found.find(one => one && one !== 'device') ?? found.find(Boolean) ?? null
}

/** Keeps protected content from leaving in plain, unless the user said so. Null lets the mail go. */
export function plaintextRefusal(
  content: ContentReferences,
  options?: { encrypt?: unknown } | null,
  plaintextConfirmed?: unknown,
): 'REPLY_NEEDS_ENCRYPTION' | null {
  if (options?.encrypt || plaintextConfirmed === true) return null
  return contentProtection(content) ? 'REPLY_NEEDS_ENCRYPTION' : null
}

export function parseContentProtection(raw: unknown): ContentProtection | null {
  return raw === 'pgp' || raw === 'smime' || raw === 'device' ? raw : null
}

/** Of the mail itself, whatever it answers. */
export function cameProtectedBy(row: CryptoStatusColumns | undefined): ContentProtection | null {
  const source = encryptedSourceOf(row)
  return source && (source.method ?? 'device')
}

function copiesOf(messageId: string | null | undefined): CryptoStatusColumns[] {
  const id = plainMessageId(messageId ?? '')
  return id ? db.prepare<{ id: string }, CryptoStatusColumns>(COPIES).all({ id }) : []
}
