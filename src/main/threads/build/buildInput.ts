/*
 * Gathers from the database all that a build of one account's threads needs: its mails, the
 * threads stored so far, and the pids, addresses and mailboxes that the joining rules consult.
 * SQLite packs the large tables into JSON bytes itself, so that nothing here parses them or
 * handles one object per mail. The mails are read first, since an account without any needs no
 * further query.
 */
import { dbAsync } from '#main/database/dbWorkerPool.ts'
import { db } from '#main/database/sqliteDatabase.ts'
import { IS_SECOND_DELIVERY_SQL } from '#main/identity/knownMails.ts'
import { getAllOwnAddresses } from '#main/localCopy/accounts/OwnAddresses.ts'
import { indexHint } from '../indexHint.ts'
import type { BuildJob, PackedRows } from './buildPlan.ts'

/**
 * Each flag column with the index that its own query in `loadReportPids` names.
 */
const REPORT_INDEXES = {
  is_reaction: 'idx_mails_reaction_parent',
  is_bounce: 'idx_mails_is_bounce',
  is_read_receipt: 'idx_mails_read_receipt_in_reply_to',
}

/** All of them are in the covering index; in the rows themselves they lie behind the body. */
const MAIL_COLUMNS =
  'pid uid message_id in_reply_to mail_references date mailbox_id subject mail_from mail_to mail_cc'

/** Keeps each packed text far below the longest string there can be. */
const PIDS_IN_TEXT = 16_384

/** Null for an account without mails. */
export async function loadBuildJob(accountId: number): Promise<BuildJob | null> {
  // Taken before the first read, so that what changes during the reads or the build is not older
  // than it.
  const now = Date.now()
  const read = async (columns: string, source: string, pid: string) => {
    // 'pid uid' becomes `'pid', pid,'uid', uid`, so the column names are also the keys that
    // `planBuild` finds in the JSON.
    const fields = columns.split(' ').map(column => `'${column}', ${column}`)
    // The integer division makes one text for each range of pids: 1 to 16,383, then 16,384 to
    // 32,767. Without rows there is no group either, hence no list and a count of 0.
    const sql = `
      SELECT CAST(json_group_array(json_object(${fields})) AS BLOB) AS list, count(*) AS count FROM ${source}
      WHERE mail_account_id = ? GROUP BY ${pid} / ${PIDS_IN_TEXT}`
    const parts = await dbAsync.all<{ list: PackedRows[number]; count: number }>(sql, [accountId])
    return { rows: parts.map(part => part.list), count: parts.reduce((sum, part) => sum + part.count, 0) }
  }
  const mails = await read(MAIL_COLUMNS, `mails ${indexHint('idx_mails_thread_build_v2')}`, 'pid')
  if (mails.count === 0) return null
  const threads = await read('thread_id root_uid number_of_mails created_at', 'threads', 'rowid')
  const nodes = await read(
    'thread_id mail_pid parent_mail_pid depth sort_order',
    'threads JOIN thread_messages USING (thread_id)',
    'mail_pid',
  )
  // The joining rules do not look at a mail's old thread; only the planning of the writes does.
  const threadsOfMails = await read('pid thread_id', 'mails', 'pid')
  return {
    mailAccountId: accountId,
    mailCount: mails.count,
    mails: mails.rows,
    stored: { threads: threads.rows, nodes: nodes.rows, threadsOfMails: threadsOfMails.rows },
    now,
    reportPids: await loadReportPids(accountId),
    secondDeliveryPids: await loadSecondDeliveryPids(accountId),
    // Local Folders may hold mail of any account.
    ownAddresses: [...getAllOwnAddresses()],
    sentMailboxIds: readSentMailboxIds(accountId),
  }
}

/**
 * A mail with two of the flags is listed twice, which `buildThreads` evens out with a Set.
 */
async function loadReportPids(accountId: number): Promise<number[]> {
  const reads = Object.entries(REPORT_INDEXES).map(([column, index]) => {
    const sql = `SELECT pid FROM mails ${indexHint(index)} WHERE ${column} = 1 AND mail_account_id = ?`
    return dbAsync.all<{ pid: number }>(sql, [accountId])
  })
  return (await Promise.all(reads)).flat().map(row => row.pid)
}

async function loadSecondDeliveryPids(accountId: number): Promise<number[]> {
  const sql = `SELECT pid FROM mails m ${indexHint('idx_mails_acct_identity')}
    WHERE mail_account_id = ? AND ${IS_SECOND_DELIVERY_SQL}`
  return (await dbAsync.all<{ pid: number }>(sql, [accountId])).map(row => row.pid)
}

function readSentMailboxIds(accountId: number): string[] {
  const sql = `SELECT id FROM mailboxes WHERE mail_account_id = ? AND special_use = 'sent'`
  return db.prepare(sql).pluck().all(accountId) as string[]
}
