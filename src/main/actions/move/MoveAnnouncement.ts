import { recalculateMailboxCountersFromDB } from '#main/localCopy/folders/mailboxCounters.ts'
import type { Folder, MailPlace } from '#main/localCopy/mails/mailPlaces.ts'
import { mailboxIdOf } from '#main/localCopy/mails/mailPlaces.ts'
import { broadcastExcept } from '#main/runtime/windowEvents.ts'
import type { RequestEvent } from '#platform/types.ts'

/** An empty option announces to every window. */
export interface AnnounceOption {
  /** The page that asked: it shows the move already, and corrects itself from the answer. */
  exceptWebContentsId?: number
}

/** Lets the other windows show a move before the server has answered, and corrects them when it ends. */
export interface MoveAnnouncement {
  announce(mails: readonly MailPlace[], target: Folder, markedRead?: boolean): void
  /** Names those of the announced mails that stayed where they were. */
  settle(leftBehind: 'all' | readonly number[]): Promise<void>
}

export function announceExceptSender(event: RequestEvent): AnnounceOption {
  return { exceptWebContentsId: event.page.id }
}

/** Moves that the app starts by itself bring no option and announce nothing. */
export function createMoveAnnouncement(option: AnnounceOption | undefined): MoveAnnouncement {
  const sourceOf = new Map<number, string>()
  const targets = new Set<string>()
  return {
    announce(mails, target, markedRead = false) {
      const fresh = mails.filter(mail => !sourceOf.has(mail.pid))
      if (!option || fresh.length === 0) return
      for (const mail of fresh) sourceOf.set(mail.pid, mail.mailboxId)
      targets.add(mailboxIdOf(target))
      const pending = fresh.map(({ pid, accountId, path, unseen }) => ({
        pid,
        accountId,
        path,
        wasUnseen: unseen,
      }))
      broadcastExcept(
        'mail-moves-pending',
        {
          mails: pending,
          target: { kind: 'mailbox', accountId: target.accountId, path: target.path },
          markedRead,
        },
        option.exceptWebContentsId,
      )
    },

    async settle(leftBehind) {
      const pids = [...new Set(leftBehind === 'all' ? sourceOf.keys() : leftBehind)].filter(pid =>
        sourceOf.has(pid),
      )
      if (pids.length === 0) return
      const counters = await recalculateMailboxCountersFromDB([
        ...targets,
        ...pids.map(pid => sourceOf.get(pid)),
      ])
      broadcastExcept(
        'mail-move-failed',
        { pids, ...(counters.length > 0 && { counters }) },
        option?.exceptWebContentsId,
      )
    },
  }
}
