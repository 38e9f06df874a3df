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
import type { FolderPass } from './folderPass.ts'

/**
 * Takes over the flags that changed on the server. `earlierUids` are the mails that the pass has not
 * just fetched, where it knows them. False when the server's MODSEQ must not be stored.
 */
export async function syncFolderFlags(pass: FolderPass, earlierUids: number[] | null): Promise<boolean> {
  const { attempt, client, mailbox, uidValidity } = pass
  const { mailAccount, isGmail, pendingFlagPids, profiler, accountTag } = attempt
  const folder = {
    client,
    mailboxId: mailbox.id,
    mailboxPath: mailbox.path,
    mailAccount,
    uidValidity,
    isGmail,
    pendingFlagPids,
  }
  const changedSince = pass.needsRemap ? null : (pass.state?.highest_modseq ?? null)
  const hasModseq = isCondstoreActive(client) && pass.serverModseq !== null
  let isComplete = true
  try {
    if (hasModseq && changedSince !== null && BigInt(changedSince) <= BigInt(pass.serverModseq!)) {
      if (changedSince !== pass.serverModseq) {
        const { deferredUids } = await applyCondstoreFlagChanges({
          ...folder,
          changedSince,
          afterChunk: flagProgress(pass),
        })
        // What the offline queue kept from being applied is asked for again next time.
        isComplete = deferredUids.length === 0
      }
    } else if (hasModseq || pass.needsRemap) {
      // Without a MODSEQ to start from, every flag is read once.
      const uids = earlierUids ?? (await readFolderRowsAsync(mailbox.id)).map(({ uid }) => uid)
      const { changed } = await refreshFlagsForUids({ ...folder, uids })
      pass.changedRows ||= changed > 0
    } else {
      const window = await refreshFlagWindow({
        ...folder,
        everyFlag: attempt.ask.userRequested,
        profiler,
        accountTag,
      })
      pass.changedRows ||= Boolean(window?.changed)
    }
    await recheckHeldBackTagChanges(folder)
    return isComplete && !isImapConnectionGone(client)
  } catch (error) {
    console.error(
      `[Sync] Flag refresh failed for ${maskName(mailbox.path)}, MODSEQ kept for the next sync:`,
      error,
    )
    return false
  }
}

function flagProgress(pass: FolderPass): (changed: number) => void {
  let total = 0
  return changed => {
    total += changed
    pass.changedRows ||= changed > 0
    pass.emitProgress({ stage: 'mailbox-metadata-progress', processed: total, total, isFlagSync: true })
  }
}
