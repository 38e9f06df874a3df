import { enqueueFlagChange } from '#main/actions/flags/flagWrites.ts'
import { db } from '#main/database/sqliteDatabase.ts'
import { accountLabelsAreTags } from '#main/localCopy/accounts/GmailAccount.ts'
import { readPlaces } from '#main/localCopy/mails/mailPlaces.ts'
import type { ExistingRow } from '#main/localCopy/mails/rowLookups.ts'
import { identityOfPid, tagsOfIdentity } from '#main/queue/IdentityMetadataCarry.ts'
import { resolveTagTargetsForPids } from '#main/tags/changes/tagTargets.ts'
import { enqueueTagAction, wireTagFor } from '#main/tags/changes/wireTags.ts'

/** A row that has lost its UID keeps its UIDVALIDITY, and a draft without a copy has no UID, not even 0. */
export function awaitsSentCopy({ uid, uid_validity }: ExistingRow): boolean {
  return uid === 0 && !uid_validity
}

/**
 * The user may flag, tag or mark as unread what he has just sent, before its copy is on the server, which then knows
 * nothing of it. Returns how to queue that once the row has its UID; undefined when there is nothing.
 */
export function marksOfSentMail(row: ExistingRow, accountId: number): (() => void) | undefined {
  if (!awaitsSentCopy(row)) return undefined
  const { pid, flag_color: color } = row
  const isUnseen = readPlaces([pid])[0]?.unseen
  const tags = tagsOfIdentity(db, [accountId], identityOfPid(db, pid))
  if (!isUnseen && !color && tags.length === 0) return undefined
  return () => {
    const places = readPlaces([pid])
    if (isUnseen) enqueueFlagChange('set_unseen_bulk', places)
    if (color) enqueueFlagChange('set_flag_color_bulk', places, color)
    const isGmail = accountLabelsAreTags(db, accountId)
    for (const target of resolveTagTargetsForPids([pid]))
      for (const tag of tags) enqueueTagAction(true, accountId, target, wireTagFor(tag), isGmail)
  }
}
