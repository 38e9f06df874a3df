import type { ImapFlow } from 'imapflow'
import {
  imapConnectionGoneError,
  isImapConnectionClosed,
  isImapConnectionGone,
} from '#main/connections/imapErrors.ts'
import { withMailboxLock } from '#main/connections/withMailboxLock.ts'
import { readNote, writeNote } from '#main/database/notebook.ts'
import { db } from '#main/database/sqliteDatabase.ts'
import { guarded } from '#main/foundation/failures.ts'
import { labelTagAccountIds } from '#main/localCopy/accounts/GmailAccount.ts'
import { deleteTagRow } from '../catalogue/tagDeletion.ts'
import { writeTag } from '../catalogue/tagEditing.ts'
import { applyTagToMailItems, QUIETLY } from '../changes/applyTagChanges.ts'
import { resolveTagTargetsForPids } from '../changes/tagTargets.ts'
import {
  dropLabelAliases,
  forgetLabel,
  labelsMovedBy,
  labelsOf,
  mappingOf,
  renameLabelsInStore,
  tagIdForLabel,
  tagIdForName,
  tagNameOf,
} from '../keywords/TagKeywordStore.ts'
import { inTagTransaction } from '../keywords/tagSnapshot.ts'
import { readTag } from '../MailTagDAO.ts'
import { canonicalTagName } from '../TagKeywordCodec.ts'
import { announceTagsUpdated } from '../TagsUpdatedBroadcast.ts'
import { TAGGED_MAILS_SQL } from '../tagAssignments.ts'
import { writeTagRenameEvents } from '../tagHistory.ts'
import { isReservedTagName, normalizeLabel, tagNameKey } from '../tagNameRules.ts'
import {
  diffLabelLists,
  gmailLabelPathsOf,
  isCompleteList,
  type ListEntry,
  matchVanishedLabels,
  type VanishedLabel,
} from './GmailLabelListDiff.ts'

const CARRIERS_MATCHED = 500
const NEW_LABELS_READ = 25

const SEEN_WITH_LABEL = `
  ${TAGGED_MAILS_SQL} WHERE tmd.tag_id = @tagId AND tmd.mail_account_id = @accountId AND tmd.label_seen = 1`
const CARRIERS = `SELECT DISTINCT m.server_id FROM ${SEEN_WITH_LABEL} AND m.server_id <> '' LIMIT ${CARRIERS_MATCHED}`
const SOME_SEEN_WITH_LABEL = `SELECT m.pid FROM ${SEEN_WITH_LABEL} AND m.uid > 0 LIMIT ${CARRIERS_MATCHED}`
const ANY_ASSIGNMENT = 'SELECT 1 FROM mail_tag_metadata WHERE tag_id = @tagId'

const PIDS_WITH_ONE_TAG_ONLY = `
  SELECT m.pid FROM ${TAGGED_MAILS_SQL}
  WHERE tmd.tag_id = @from AND NOT EXISTS (
    SELECT 1 FROM mail_tag_metadata other
    WHERE other.tag_id = @into AND other.mail_account_id = tmd.mail_account_id AND other.identity = tmd.identity)`

const COPY_ASSIGNMENTS = `
  INSERT INTO mail_tag_metadata (tag_id, mail_account_id, identity, identity_kind, label_seen)
  SELECT @into, mail_account_id, identity, identity_kind, label_seen FROM mail_tag_metadata WHERE tag_id = @from
  ON CONFLICT DO UPDATE SET label_seen = max(label_seen, excluded.label_seen)`

/**
 * Carries the labels that were renamed or deleted in Gmail over to their tags, by comparing a fresh folder list with
 * the last one. New labels become tags when the sync meets them on a mail. Throws, having changed nothing, when a new
 * label cannot be read.
 */
export async function reconcileGmailLabelList(
  client: ImapFlow,
  accountId: number,
  list: readonly ListEntry[],
): Promise<void> {
  const now = gmailLabelPathsOf(list)
  const { vanished, appeared, held } = diffLabelLists(storedLabelList(accountId), now)
  const refusal = isCompleteList(list) ? held : 'no INBOX in the LIST'
  if (refusal) {
    console.warn(`[gmail-labels] account ${accountId}: label list not used (${refusal})`)
    return
  }

  const found = vanished.flatMap(label => factsOf(accountId, label) ?? [])
  const onMails = new Map<VanishedLabel, boolean | null>()
  for (const fact of found) onMails.set(fact, await isStillOnMails(client, accountId, fact))
  // The user has only taken it out of the folders that mail programs see.
  const facts = found.filter(fact => !onMails.get(fact))
  const toRead = facts.some(fact => fact.carriers.length > 0) ? appeared : []
  const mailsOf = toRead.length > NEW_LABELS_READ ? undefined : await mailsOnLabels(client, toRead)
  const verdicts = matchVanishedLabels({ facts, vanished, appeared, mailsOf, ownerOf: lastingOwnerOf })
  for (const fact of facts) {
    const { label, tagId, carriers } = fact
    const verdict = verdicts.get(label)!
    const isSurelyGone = carriers.length === 0 || onMails.get(fact) === false
    if (verdict.kind === 'renamed') applyRename(accountId, label, verdict.to)
    else if (verdict.kind === 'deleted' && isSurelyGone) applyDeletion(accountId, label, tagId, now)
    else continue
    announceTagsUpdated()
  }
  storeLabelList(accountId, now)
}

function factsOf(accountId: number, label: string): VanishedLabel | null {
  const tagId = tagIdForLabel(label)
  if (tagId === null) return null
  const carriers = db.prepare(CARRIERS).pluck().all({ accountId, tagId }).map(String)
  const assignment = db
    .prepare(`${ANY_ASSIGNMENT} AND mail_account_id = @accountId`)
    .get({ accountId, tagId })
  return { label, tagId, carriers, onAccount: assignment !== undefined }
}

/** What Gmail says of mails that were seen with the label; null when none of them could be read. */
async function isStillOnMails(
  client: ImapFlow,
  accountId: number,
  { label, tagId, carriers }: VanishedLabel,
): Promise<boolean | null> {
  const pids = db.prepare<object, number>(SOME_SEEN_WITH_LABEL).pluck().all({ accountId, tagId })
  const answers: boolean[] = []
  for (const [path, mails] of Map.groupBy(resolveTagTargetsForPids(pids), mail => mail.mailboxPath)) {
    const uids = mails.map(mail => mail.uid)
    const read = () => client.fetchAll(uids, { uid: true, labels: true }, { uid: true })
    const messages = await guarded(
      '[gmail-labels] could not read the labels of mails:',
      () => withMailboxLock(client, path, read),
      [],
    )
    if (isImapConnectionClosed(client)) throw imapConnectionGoneError()
    for (const { emailId, labels } of messages) {
      // A row may have the UID that another mail has by now.
      if (labels && carriers.includes(String(emailId))) answers.push(labels.has(label))
    }
  }
  return answers.length === 0 ? null : answers.includes(true)
}

async function mailsOnLabels(client: ImapFlow, labels: string[]): Promise<Map<string, Set<string>>> {
  const mails = new Map<string, Set<string>>()
  for (const label of labels) {
    const messages = await withMailboxLock(client, label, () =>
      client.mailbox && client.mailbox.exists > 0 ? client.fetchAll('1:*', { uid: true }) : [],
    )
    // A list cut short would make a renamed label look deleted.
    if (isImapConnectionGone(client)) throw imapConnectionGoneError()
    mails.set(label, new Set(messages.map(message => String(message.emailId))))
  }
  return mails
}

/** The tag that a sync made from the label a moment ago, before the list could tell that it is a renamed one. */
function freshTagOf(label: string): number | null {
  const mapping = mappingOf('label', label)
  if (mapping?.origin !== 'gmail-label' || labelsOf(mapping.tagId).length !== 1) return null
  return isNamedLike(mapping.tagId, label) ? mapping.tagId : null
}

function lastingOwnerOf(label: string): number | null {
  return freshTagOf(label) === null ? tagIdForLabel(label) : null
}

function isNamedLike(tagId: number, label: string): boolean {
  return tagNameKey(tagNameOf(tagId) ?? '') === tagNameKey(label)
}

function applyRename(accountId: number, from: string, to: string): void {
  const moves = labelsMovedBy(from, to)
  // First, since a label stands for one tag only: the fresh tag must let go of the new path.
  const regained = moves.flatMap(({ label, path }) => {
    const fresh = freshTagOf(path)
    return fresh === null || fresh === label.tagId
      ? []
      : [{ tagId: label.tagId, pids: foldInto(fresh, label.tagId) }]
  })
  const aliases = renameLabelsInStore(from, to, 'gmail-label')
  dropLabelAliases(aliases.filter(alias => !carriedElsewhere(accountId, alias)))
  for (const { label, path } of moves) {
    if (isNamedLike(label.tagId, label.value)) renameTagLocally(label.tagId, path)
  }
  // The sync took the old tag off these mails, and its keyword off the server.
  for (const { tagId, pids } of regained)
    void applyTagToMailItems(tagId, true, resolveTagTargetsForPids(pids), QUIETLY)
}

/** Returns the mails that gained `into` by it. */
function foldInto(from: number, into: number): number[] {
  return inTagTransaction(() => {
    const regained = db.prepare<object, number>(PIDS_WITH_ONE_TAG_ONLY).pluck().all({ from, into })
    db.prepare(COPY_ASSIGNMENTS).run({ from, into })
    deleteTagRow(from, into)
    return regained
  })
}

function renameTagLocally(tagId: number, label: string): void {
  const name = canonicalTagName(label)
  const old = readTag(tagId)
  if (!old || old.name === name || isReservedTagName(name) || (tagIdForName(name) ?? tagId) !== tagId) return
  writeTag({ ...old, name })
  writeTagRenameEvents({ ...old, name }, old.name, 'imap_sync')
}

/** Mails that had the tag as a keyword only keep it. */
function applyDeletion(accountId: number, label: string, tagId: number, listed: string[]): void {
  const stillListed = new Set(listed.map(normalizeLabel))
  stillListed.delete(normalizeLabel(label))
  if (!labelsOf(tagId).some(other => stillListed.has(normalizeLabel(other)))) {
    const pids = db
      .prepare<object, number>(`SELECT m.pid FROM ${SEEN_WITH_LABEL}`)
      .pluck()
      .all({ accountId, tagId })
    void applyTagToMailItems(tagId, false, resolveTagTargetsForPids(pids), QUIETLY)
  }
  if (carriedElsewhere(accountId, label)) return
  forgetLabel(label)
  if (!db.prepare(ANY_ASSIGNMENT).get({ tagId })) deleteTagRow(tagId)
}

/** An account that was never listed may carry any label. */
function carriedElsewhere(accountId: number, label: string): boolean {
  return labelTagAccountIds(db)
    .filter(other => other !== accountId)
    .some(other => storedLabelList(other)?.map(normalizeLabel).includes(normalizeLabel(label)) ?? true)
}

/** Null for an account that was never listed. */
function storedLabelList(accountId: number): string[] | null {
  const paths = db
    .prepare<[number], string>('SELECT path FROM gmail_label_folders WHERE mail_account_id = ?')
    .pluck()
    .all(accountId)
  if (paths.length > 0) return paths
  return readNote(listedMarker(accountId)) ? [] : null
}

function storeLabelList(accountId: number, labels: string[]): void {
  db.transaction(() => {
    db.prepare('DELETE FROM gmail_label_folders WHERE mail_account_id = ?').run(accountId)
    const insert = db.prepare('INSERT INTO gmail_label_folders (mail_account_id, path) VALUES (?, ?)')
    for (const label of labels) insert.run(accountId, label)
    writeNote(listedMarker(accountId), '1')
  })()
}

function listedMarker(accountId: number): string {
  return `gmail_labels_listed:${accountId}`
}
