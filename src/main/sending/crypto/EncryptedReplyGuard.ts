import { db } from '#main/database/sqliteDatabase.ts'
import { guarded } from '#main/foundation/failures.ts'
import { positiveInt } from '#main/foundation/positiveInt.ts'
import {
  type CryptoStatusColumns,
  type EncryptedSource,
  encryptedSourceOf,
} from '#main/openpgp/shared/encryptedSource.ts'
import type { ContentReferences } from '../channels.ts'

const STATUS_OF_MAIL = 'SELECT pgp_status, smime_status, crypto_content_status FROM mails WHERE pid = ?'

/** In every account: the sender may have changed since, and any encrypted copy says what the content was. */
const STATUS_OF_COPIES = `
  SELECT pgp_status, smime_status, crypto_content_status FROM mails
  WHERE message_id = ? AND COALESCE(pgp_status, smime_status, crypto_content_status) IS NOT NULL
  LIMIT 20`

/** Keeps content that came encrypted from leaving in plain, unless the user said so. Null lets the mail go. */
export function encryptedReplyRefusal(
  content: ContentReferences,
  options?: { encrypt?: unknown } | null,
  plaintextConfirmed?: unknown,
): 'REPLY_NEEDS_ENCRYPTION' | null {
  if (options?.encrypt || plaintextConfirmed === true) return null
  return encryptedContentOfSend(content) ? 'REPLY_NEEDS_ENCRYPTION' : null
}

/** Null when none of the mails that a send works on came encrypted. */
export function encryptedContentOfSend(content: ContentReferences): EncryptedSource | null {
  return guarded(
    '[EncryptedReplyGuard] could not read what the send works on:',
    () => {
      const sources = [
        db.prepare<[number | null], CryptoStatusColumns>(STATUS_OF_MAIL).get(positiveInt(content.sourcePid)),
        ...copiesOf(content.inReplyTo || answeredByDraft(content.draftPid)),
        ...copiesOf(content.forwardedOf),
      ].map(encryptedSourceOf)
      return sources.find(source => source?.method) ?? sources.find(Boolean) ?? null
    },
    null,
  )
}

function answeredByDraft(draftPid: unknown): string | null | undefined {
  return db
    .prepare<[number | null], { in_reply_to: string | null }>('SELECT in_reply_to FROM mails WHERE pid = ?')
    .get(positiveInt(draftPid))?.in_reply_to
}

function copiesOf(messageId: string | null | undefined): CryptoStatusColumns[] {
  const bare = String(messageId ?? '')
    .replace(/[<>]/g, '')
    .trim()
  return bare ? db.prepare<[string], CryptoStatusColumns>(STATUS_OF_COPIES).all(bare) : []
}
