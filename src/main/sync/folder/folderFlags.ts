import { isImapConnectionGone } from '#main/connections/imapErrors.ts'
import { maskName } from '#main/foundation/log/logRedaction.ts'
import { isCondstoreActive } from '#main/intake/fetchInBatches.ts'
import { refreshFlagWindow } from '#main/intake/flags/FlagWindow.ts'
import {
  applyCondstoreFlagChanges,
  recheckHeldBackTagChanges,
  refreshFlagsForUids,
} from '#main/intake/flags/flagSync.ts'
import { readFolderRowsAsync } from '#main/localCopy/folders/FolderRowSnapshot.ts'
import { distrustModseqs } from '#main/localCopy/folders/MailboxState.ts'
import { requestRefetch } from '#main/tags/keywords/HeldBackTagChanges.ts'
import type { Comparison, FolderPass } from './folderPass.ts'

/** Takes over the flags that changed on the server. False when the server's MODSEQ must not be stored. */
export async function syncFolderFlags(
  pass: FolderPass,
  { earlierUids, highestUid }: Pick<Comparison, 'earlierUids' | 'highestUid'>,
): Promise<boolean> {
  const { attempt, client, mailbox, uidValidity } = pass
  const { mailAccount, isGmail, pendingFlagPids } = attempt
  const folder = {
    client,
    mailboxId: mailbox.id,
    mailboxPath: mailbox.path,
    mailAccount,
    uidValidity,
    isGmail,
    pendingFlagPids,
  }
  const modseq = isCondstoreActive(client) && pass.serverModseq !== null ? BigInt(pass.serverModseq) : null
  const known = pass.needsRemap || modseq === null ? null : (pass.state?.highest_modseq ?? null)
  const changedSince = known === null ? null : BigInt(known.replace('-', ''))
  let isComplete = true
  const deferredPids: number[] = []
  try {
    if (changedSince !== null && changedSince < modseq!) {
      const { deferredUids } = await applyCondstoreFlagChanges({
        ...folder,
        changedSince,
        afterChunk: flagProgress(pass),
      })
      // What the offline queue kept from being applied is asked for again next time.
      isComplete = deferredUids.length === 0
    } else if (changedSince !== modseq || pass.needsRemap) {
      // Without a MODSEQ to start from, every flag is read once.
      const uids = earlierUids ?? (await readFolderRowsAsync(mailbox.id)).map(({ uid }) => uid)
      const { changed } = await refreshFlagsForUids({
        ...folder,
        uids,
        onDeferred: (_uid, pid) => deferredPids.push(pid),
      })
      pass.changedRows ||= changed > 0
    } else {
      const window = await refreshFlagWindow({
        ...folder,
        everyFlag: attempt.ask.userRequested,
      })
      pass.changedRows ||= Boolean(window?.changed)
      if (modseq !== null) noteStandingModseq(pass, highestUid, Boolean(window?.changed))
    }
    await recheckHeldBackTagChanges(folder)
    // The MODSEQ is stored all the same, or a large folder would be read anew while a single change waits.
    const copy = { accountId: mailAccount.id, mailboxId: mailbox.id }
    if (!isGmail) for (const pid of deferredPids) requestRefetch(pid, copy)
    return isComplete && !isImapConnectionGone(client)
  } catch (error) {
    console.error(
      `[Sync] Flag refresh failed for ${maskName(mailbox.path)}, MODSEQ kept for the next sync:`,
      error,
    )
    return false
  }
}

/** The MODSEQ is that of the last pass. A server that keeps it while the folder changes must not be believed again. */
function noteStandingModseq(pass: FolderPass, highestUid: number, flagsChanged: boolean): void {
  const { mailbox, selected, state } = pass
  // A folder that the user has fetched anew begins at 0, and none of its mails is new.
  const hasNewMail = Math.min(highestUid, selected.uidNext - 1) > (state?.last_uid || highestUid)
  if (hasNewMail) distrustModseqs(mailbox.mail_account_id)
  if (hasNewMail || flagsChanged || state?.highest_modseq?.startsWith('-'))
    pass.serverModseq = `-${pass.serverModseq}`
}

function flagProgress(pass: FolderPass): (changed: number) => void {
  let total = 0
  return changed => {
    total += changed
    pass.changedRows ||= changed > 0
    pass.emitProgress({ stage: 'mailbox-metadata-progress', processed: total, total, isFlagSync: true })
  }
}
