import type { ImapFlow } from 'imapflow'
import { hydrateLocalBody } from '#main/bodies/fetch/storedBody.ts'
import { isSignInPaused } from '#main/connections/AccountSignInGate.ts'
import { withOwnClient } from '#main/connections/useImapflow.ts'
import { withMailboxLock } from '#main/connections/withMailboxLock.ts'
import { dbAsync } from '#main/database/dbWorkerPool.ts'
import { readNote, writeNote } from '#main/database/notebook.ts'
import { guarded } from '#main/foundation/failures.ts'
import { BODY_PLACEHOLDERS_SQL } from '#main/foundation/mails/MailBodyPlaceholders.ts'
import { hasWholeBodySql, PICTURE_MARK } from '#main/foundation/mails/picturesApart.ts'
import { findAll } from '#main/localCopy/accounts/MailAccountDAO.ts'
import { WAS_DECRYPTED } from '#main/localCopy/columns/decryptedSql.ts'
import { EMBEDDED_CIDS_MARKER } from '#main/mime/EmbeddedCidImages.ts'
import { fileCountSql } from '#main/mime/InlineAttachmentRule.ts'
import { ENCRYPTED_PART_PREFIX } from '#main/mime/parts/cryptoStructure.ts'
import { TNEF_CHILD_PART_PREFIX } from '#main/mime/tnef/tnefParts.ts'
import { isLeaving } from '#main/runtime/exitState.ts'
import {
  enqueueBackgroundHydration,
  triggerBackgroundHydrationIfIdle,
} from '../hydration/backgroundHydration.ts'
import { collectHeldMails } from '../uidCollection.ts'
import { findServerMails, resetBodies } from './serverMails.ts'

// The bodies that earlier versions stored wrongly. `oneTimeRepairs.ts` says when their repairs run.

const HAS_REAL_BODY = `trim(m.mail_body) != '' AND m.mail_body NOT IN (${BODY_PLACEHOLDERS_SQL})`
const IS_LOCAL = `m.mail_account_id IN (SELECT id FROM mail_accounts WHERE account_type = 'local')`
/** The body of a draft may be newer than the server's copy. */
const CAN_BE_FETCHED_AGAIN = `NOT ${IS_LOCAL} AND CAST(m.uid AS INTEGER) > 0
  AND instr(lower(ifnull(m.flags, '')), '"draft"') = 0
  AND m.mailbox_id NOT IN (SELECT id FROM mailboxes WHERE special_use = 'drafts')`
const IS_SERVER_PART = `ifnull(a.draft_local, 0) = 0 AND a.part_id NOT LIKE '${ENCRYPTED_PART_PREFIX}%'
  AND a.part_id NOT LIKE '${TNEF_CHILD_PART_PREFIX}%'`

interface BodyRepair {
  tag: string
  key: string
  version: number
  /** For the log: which mails these are. */
  mails: string
  /** Conditions over `mails AS m`: what is wrong with the body, and what else a mail must have. */
  wrongBody: string
  candidates: string
}

/** A mail has lost rows beside its own, which come again with its body. */
export const LOST_PARTS = `m.amount_attachments > ${fileCountSql('m.pid')}
  OR instr(m.mail_body, '${PICTURE_MARK}') > 0 AND ${hasWholeBodySql('m')}`
/** 0 from the rescue of a damaged database on until its mails have been looked at; all others keep their parts. */
export const LOST_PARTS_KEY = 'lostPartsRepairVersion'

export const BODY_REPAIRS: readonly BodyRepair[] = [
  {
    tag: 'TextAttachmentBodyRepair',
    key: 'textAttachmentBodyRepairVersion',
    version: 1,
    mails: 'with an attached text file',
    wrongBody: HAS_REAL_BODY,
    candidates: `${CAN_BE_FETCHED_AGAIN} AND m.pid IN (
      SELECT a.mail_pid FROM attachments AS a
      WHERE ${IS_SERVER_PART} AND (a.mime_type LIKE 'text/html%' OR a.mime_type LIKE 'text/plain%'))`,
  },
  {
    tag: 'Iso2022JpBodyRepair',
    key: 'iso2022JpBodyRepairVersion',
    version: 1,
    mails: 'in ISO-2022-JP',
    wrongBody: `instr(m.mail_body, char(27)) > 0 AND (${['$B', '$@', '(I', '$(D']
      .map(sequence => `instr(m.mail_body, char(27) || '${sequence}') > 0`)
      .join(' OR ')})`,
    candidates: `${IS_LOCAL} OR ${CAN_BE_FETCHED_AGAIN}`,
  },
  {
    tag: 'EmbeddedCidBodyRepair',
    key: 'embeddedCidBodyRepairVersion',
    version: 2,
    mails: 'with embedded pictures',
    wrongBody: `instr(m.mail_body, 'data:image') > 0 AND instr(m.mail_body, '${EMBEDDED_CIDS_MARKER}') = 0`,
    candidates: `EXISTS (
        SELECT 1 FROM attachments AS a
        WHERE a.mail_pid = m.pid AND ${IS_SERVER_PART} AND trim(a.cid) != '' AND a.mime_type LIKE 'image/%'
          AND instr(lower(m.mail_body), 'cid:' || lower(trim(trim(a.cid), '<>'))) = 0)
      AND ifnull(m.pgp_status, '') NOT IN ('decrypted', 'encrypted-locked', 'encrypted-key-missing', 'error')
      AND ifnull(m.smime_status, '') NOT LIKE '%encrypted%'
      AND (${IS_LOCAL} OR ${CAN_BE_FETCHED_AGAIN})`,
  },
  {
    tag: 'LostPartsRepair',
    key: LOST_PARTS_KEY,
    version: 1,
    mails: 'that have lost files or pictures',
    wrongBody: LOST_PARTS,
    candidates: `${IS_LOCAL} OR ${CAN_BE_FETCHED_AGAIN}`,
  },
]

const isAffectedSql = ({ candidates, wrongBody }: BodyRepair) =>
  `(${candidates}) AND (${wrongBody}) AND NOT ${WAS_DECRYPTED}`

/** The key of a note that stands in the database until the account's server has been asked. */
const debtKey = ({ key }: BodyRepair, accountId: number) => `${key}:${accountId}`

const serverAccounts = () => findAll().filter(({ isLocal }) => !isLocal)

/** Parses those of Local Folders again from their files, and notes whose servers are to be asked for the others. */
export async function repairBodies(repair: BodyRepair): Promise<void> {
  const { tag, mails } = repair
  for (const { id } of serverAccounts()) writeNote(debtKey(repair, id), 'owed')

  const local = await dbAsync.all<{ pid: number }>(
    `SELECT m.pid FROM mails AS m WHERE ${IS_LOCAL} AND ${isAffectedSql(repair)}`,
  )
  let reparsed = 0
  for (const { pid } of local) {
    if ((await hydrateLocalBody(pid, { replacesBody: true })) === 'hydrated') reparsed++
  }
  if (local.length > 0)
    console.info(`[${tag}] ${reparsed} of ${local.length} Local Folders mail(s) ${mails} parsed again`)
}

/**
 * Drops the wrong bodies on servers, one account after another, for the hydration to fetch them again. That of a mail which
 * its server has lost stays, and so do all of an account whose server does not answer: it may be closed.
 */
export async function repairServerBodies(): Promise<void> {
  for (const { id } of serverAccounts()) {
    const owed = BODY_REPAIRS.filter(repair => readNote(debtKey(repair, id)))
    if (owed.length === 0 || isSignInPaused(id) || isLeaving()) continue
    const visit = async (client: ImapFlow) => {
      for (const repair of owed) {
        if (!(await repairOnServer(client, id, repair))) return
        writeNote(debtKey(repair, id), null)
      }
    }
    await guarded(`[BodyRepair] account ${id} failed, trying again on the next start:`, () =>
      withOwnClient(id, visit, () => {}),
    )
    triggerBackgroundHydrationIfIdle(id)
  }
}

/** False when the connection was lost. */
async function repairOnServer(client: ImapFlow, accountId: number, repair: BodyRepair): Promise<boolean> {
  const { tag, mails, wrongBody } = repair
  const folders = await findServerMails(`m.mail_account_id = ${accountId} AND ${isAffectedSql(repair)}`)
  let reset = 0
  for (const { mailboxId, path, pidsByUid } of folders) {
    const held = await guarded(`[${tag}] a folder is left out:`, () =>
      withMailboxLock(client, path, () => collectHeldMails(client, path)),
    )
    if (!client.usable) return false
    if (!held) continue
    const { uids, uidValidity } = held
    const wanted = uids.filter(uid => pidsByUid.has(uid))
    reset += await resetBodies(
      wanted.map(uid => pidsByUid.get(uid)!),
      `(${wrongBody}) AND ifnull(nullif(m.uid_validity, 0), ${uidValidity}) = ${uidValidity}`,
    )
    enqueueBackgroundHydration(accountId, mailboxId, path, wanted)
  }
  if (reset > 0) console.info(`[${tag}] ${reset} mail(s) ${mails} of account ${accountId} are fetched again`)
  return true
}
