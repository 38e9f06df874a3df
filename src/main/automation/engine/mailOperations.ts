import type { ScopeMailRef } from '#main/actions/bulk/scopeRefs.ts'
import { setFlagColorForMails } from '#main/actions/flags/flagColor.ts'
import { setMailsAsSeenOrUnseen } from '#main/actions/flags/readState.ts'
import type { MoveOptions } from '#main/actions/move/moveSteps.ts'
import {
  moveMessagesToArchiveMailbox,
  moveMessagesToJunkMailbox,
  moveMessagesToTrashMailbox,
} from '#main/actions/move/roleMoves.ts'
import type { RuleAction } from '#main/search/shared/ruleTypes.ts'
import { applyTagToMailItems } from '#main/tags/changes/applyTagChanges.ts'
import { resolveTagTargetsForPids } from '#main/tags/changes/tagTargets.ts'

// What an action does to some mails, for the run on one mail and the run over a folder alike.

function columnsOf(refs: readonly ScopeMailRef[]) {
  return {
    pids: refs.map(ref => ref.pid),
    uids: refs.map(ref => ref.uid),
    paths: refs.map(ref => ref.mailbox_path),
    uidValidities: refs.map(ref => ref.uid_validity ?? null),
  }
}

/** To the trash, the archive or the junk folder. The mails must be of one account. */
export function moveToRole(
  type: string,
  refs: readonly ScopeMailRef[],
  options: MoveOptions,
): Promise<boolean> {
  const { pids, uids, paths, uidValidities } = columnsOf(refs)
  const move =
    type === 'move_to_trash'
      ? moveMessagesToTrashMailbox
      : type === 'move_to_junk'
        ? moveMessagesToJunkMailbox
        : moveMessagesToArchiveMailbox
  return move(
    pids,
    uids,
    refs.map(ref => ref.message_id),
    refs[0]!.mail_account_id,
    paths,
    { ...options, uidValidities },
  )
}

/** The read mark or the flag. Mails that are on no server are left out. */
export async function changeMark(
  { type, value }: RuleAction,
  all: readonly ScopeMailRef[],
): Promise<boolean> {
  const refs = all.filter(ref => ref.uid > 0)
  if (refs.length === 0) return true
  if (type === 'mark_as_read' || type === 'mark_as_unread') {
    const items = refs.map(({ uid, pid, ...ref }) => ({
      uid,
      pid,
      mailAccountId: ref.mail_account_id,
      mailboxPath: ref.mailbox_path,
    }))
    return setMailsAsSeenOrUnseen(type === 'mark_as_read' ? 'seen' : 'unseen', items)
  }
  const { pids, uids, paths, uidValidities } = columnsOf(refs)
  const accountIds = refs.map(ref => ref.mail_account_id)
  if (type === 'clear_flag_color')
    return setFlagColorForMails('none', uids, pids, accountIds, paths, 'remove', uidValidities)
  return (
    typeof value !== 'string' ||
    !value ||
    setFlagColorForMails(value, uids, pids, accountIds, paths, 'add', uidValidities)
  )
}

/** Null when the action names no tag. */
export async function changeTag(
  { type, value }: RuleAction,
  pids: readonly number[],
  suppressBroadcast: boolean,
) {
  if (!Number.isFinite(Number(value))) return null
  const options = { suppressEvents: true, suppressToast: true, suppressBroadcast }
  return applyTagToMailItems(Number(value), type === 'add_tag', resolveTagTargetsForPids(pids), options)
}
