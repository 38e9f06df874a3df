/*
 * Turns a stored mail row back into its full source, with a small envelope and, on request, a body
 * structure. Callers load the row by pid and pass it to the fetch, which tries the sources in
 * order: the raw copy of a local account, the kept copy of a sent mail without a uid, then the
 * IMAP server. On the server the stored uid comes first and a search by Message-ID second, and a
 * candidate from either is checked against the row's identity before its source is returned.
 */
import type { FetchMessageObject, ImapFlow, MessageAddressObject } from 'imapflow'
import { fieldsOf } from '#main/connections/errorFields.ts'
import { closeWithGrace } from '#main/connections/imapOwnedClient.ts'
import { createDedicatedClientResult } from '#main/connections/useImapflow.ts'
import { db } from '#main/database/sqliteDatabase.ts'
import { mailboxPathSql } from '#main/foundation/mailboxIds.ts'
import { getFullMessageId } from '#main/foundation/mails/messageIds.ts'
import { parseRowJsonArray } from '#main/foundation/rowShaping.ts'
import { t } from '#main/i18n/mainI18n.ts'
import { compareMails, TRAIT_COLUMNS, type TraitRow, traitsOf } from '#main/identity/compareMails.ts'
import { checkEnvelopeIdentity } from '#main/identity/envelopeIdentity.ts'
import { resolveMailIdentity } from '#main/identity/storedId.ts'
import { readMimeParts, toImapflowBodyStructure } from '#main/mime/raw/RawMimeWalk.ts'
import { startsOfMovesUnderWay } from '../queue/PendingMoveActions.ts'
import { readRawForPid } from './LocalMailStore.ts'
import { readUnfiledCopy } from './unfiledCopies.ts'

// A row keeps only body and preview. Whoever needs the whole message again gets it here, on a connection of its
// own, so that it never waits for the sync.

export interface StoredMailRow extends TraitRow {
  pid: number
  mail_account_id: number | null
  mailbox_id: string
  uid: number | null
  uid_validity: number | null
  message_id: string | null
  mail_from: unknown
  date: number | null
  mailbox_path: string | null
  account_type: string | null
}

type StoredMessage = Pick<FetchMessageObject, 'source' | 'envelope' | 'bodyStructure'>
type StoredMessageResult =
  | { ok: true; fetched: StoredMessage | null }
  /** `isGone`: no later try will find the message either. */
  | { ok: false; error: string; isGone?: boolean }

/**
 * The LEFT JOIN keeps a mail without a matching account; its `account_type` is then null, so it
 * isn't treated as local.
 */
const STORED_MAIL_ROW = `
  SELECT ${TRAIT_COLUMNS}, m.pid, m.mail_account_id, m.mailbox_id, m.mail_from, m.tnef_status,
    ${mailboxPathSql('m.mailbox_id')} AS mailbox_path, account.account_type
  FROM mails AS m
  LEFT JOIN mail_accounts AS account ON account.id = m.mail_account_id
  WHERE m.pid = ?`

/**
 * Returns undefined when no mail has this pid.
 */
export function loadStoredMailRow(pid: number) {
  return db.prepare(STORED_MAIL_ROW).get(pid) as (StoredMailRow & { tnef_status: string | null }) | undefined
}

/** `fetched` is null when the folder no longer holds the mail. Throws when the server cannot be reached. */
export async function fetchSourceForUnlock(
  row: StoredMailRow,
  { bodyStructure = false } = {},
): Promise<StoredMessageResult> {
  if (row.account_type === 'local') return readLocalMessage(row, bodyStructure)
  // A uid of null or 0 means that the row has no place on the server yet, so the copy kept by
  // sending is asked before any connection is opened.
  const unfiled = row.uid ? null : await readUnfiledCopy(row.pid)
  if (unfiled) return { ok: true, fetched: messageOf(row, unfiled, bodyStructure) }
  // The row of a queued move lies in the new folder already, under the uid of the old one.
  const start = startsOfMovesUnderWay([row.pid]).get(row.pid)
  // All four values come from the same place: a uid means something only together with its folder
  // and that folder's generation.
  const { accountId, mailboxPath, uid, uidValidity } = start ?? {
    accountId: Number(row.mail_account_id),
    mailboxPath: row.mailbox_path ?? '',
    uid: row.uid,
    uidValidity: row.uid_validity,
  }
  const connected = await createDedicatedClientResult(accountId)
  if (!connected.client) {
    // A failure with a cause is thrown; without one the caller gets an error result that lacks
    // `isGone`, so a later try may still succeed.
    if (connected.original) throw connected.original
    return { ok: false, error: 'Mail account not connected.' }
  }
  const { client } = connected
  try {
    const folder = await client.mailboxOpen(mailboxPath, { readOnly: true })
    const identity = resolveMailIdentity(row)?.value
    const fetch = async (uid: number | null | undefined) => {
      const items = { source: true, envelope: true, bodyStructure }
      // A missing uid, a message not found and a mismatched envelope all end as null, which lets
      // the `??` below move on to the search.
      const message = uid && (await client.fetchOne(String(uid), items, { uid: true }))
      return message && checkEnvelopeIdentity(identity, message.envelope) !== 'mismatch' ? message : null
    }
    // In another generation of the folder the uid names another mail.
    const uidHolds = !uidValidity || uidValidity === Number(folder.uidValidity)
    // With a stored generation of 7 and a folder now at 8, the uid is skipped and only the search
    // can find the mail. If that finds nothing either, the result is still ok, with `fetched`
    // null.
    return {
      ok: true,
      fetched: (await fetch(uidHolds ? uid : null)) ?? (await fetch(await searchUid(client, row, identity))),
    }
  } finally {
    // Runs after a failed open or fetch too, or the dedicated connection would stay behind.
    await closeWithGrace(client)
  }
}

/** Anybody can send a mail under the Message-ID of another one, whose text must not pass for his. */
async function searchUid(
  client: ImapFlow,
  row: StoredMailRow,
  identity: string | undefined,
): Promise<number | undefined> {
  const found =
    identity && (await client.search({ header: { 'message-id': getFullMessageId(identity) } }, { uid: true }))
  // Without an identity or a hit, undefined makes the caller's second fetch yield null.
  if (!found || found.length === 0) return undefined
  const items = { envelope: true, size: true, internalDate: true }
  // Only light fields are loaded for the candidates; the source is fetched later, for the one
  // chosen.
  const messages = await client.fetchAll(found, items, { uid: true })
  const traits = traitsOf(row)
  return messages.find(message => compareMails(traits, traitsOf(message)) === 'same')?.uid
}

async function readLocalMessage(row: StoredMailRow, withStructure: boolean): Promise<StoredMessageResult> {
  const unavailable = { ok: false, error: t('mainProcess.localMail.sourceUnavailable') } as const
  let source: Buffer | null
  try {
    source = await readRawForPid(row.pid)
  } catch (error) {
    console.error(`Reading the stored message of pid=${row.pid} failed:`, error)
    // ENOENT means the file is missing for good, whereas another error, such as EACCES, may pass,
    // so `isGone` stays false.
    return { ...unavailable, isGone: fieldsOf(error).code === 'ENOENT' }
  }
  if (!source) return { ...unavailable, isGone: true }
  return { ok: true, fetched: messageOf(row, source, withStructure) }
}

function messageOf(row: StoredMailRow, source: Buffer, withStructure: boolean): StoredMessage {
  // Sender and date come from the row, not from the source; a date of null or 0 becomes undefined.
  const envelope = {
    from: parseRowJsonArray<MessageAddressObject>(row.mail_from),
    date: row.date ? new Date(row.date) : undefined,
  }
  const bodyStructure = withStructure ? toImapflowBodyStructure(readMimeParts(source)) : undefined
  return { source, envelope, bodyStructure }
}
