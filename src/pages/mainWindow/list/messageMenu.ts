/*
 * Sends the context menu of one row or of the selection to the main process as a request, and
 * carries out the choices that come back as events. Opening a menu stores its target in `shown`,
 * and the handlers read that instead of the selection, so a choice still means the rows the menu
 * was opened for when the selection has changed since. The plain target may still have mails to
 * load, while the confirmed one holds them already. Block events and expansion requests are
 * handled here too, and they need no menu.
 */
import { ref } from 'vue'
import type { ContactEvents } from '#main/contacts/channels.ts'
import type { MessageMenuRequest, SelectionItem } from '#main/desktop/channels.ts'
import { triageSettings } from '#main/triage/settings.ts'
import { computeSnoozePresetTimestamp } from '#main/triage/shared/snoozePresets.ts'
import { attempt } from '#pages/composables/attempt.ts'
import { inTurns } from '#pages/composables/turns.ts'
import { useEvent } from '#pages/composables/useEvent.ts'
import { useSetting } from '#pages/composables/useSetting.ts'
import { useToast } from '#pages/composables/useToast.ts'
import { t } from '#pages/i18n.ts'
import { commandById, isOffered, runCommand } from '#pages/mailCommands/commands.ts'
import type { MailSummary } from '#pages/mailCommands/MailSummary.ts'
import { stayingMails } from '#pages/mailCommands/moveMails.ts'
import { type CommandTarget, roleOf, selectionItemOf } from '#pages/mailCommands/target.ts'
import { rememberMarks, rememberTags } from '#pages/mailCommands/undoMarks.ts'
import { addUndoStep, forgetUndoSteps } from '#pages/mailCommands/undoSteps.ts'
import { createRuleFromMail } from '#pages/rules/ruleCommands.ts'
import { snooze } from '#pages/triage/triageActions.ts'
import type { MailGroup } from './grouping.ts'
import { shownQuery } from './listState.ts'
import {
  loadGroupRest,
  mayTakeUnloaded,
  selectedGroups,
  selectedKeys,
  targetOf,
  wholeView,
} from './selection.ts'

const COMPOSE_COMMANDS = { reply: 'reply', replyall: 'replyAll', forward: 'forward' }
const MAX_NAMED = 3
/**
 * The keys are the actions that the menu event names, the values the ids that `commandById` takes.
 * An action without an entry would reach `commandById` as undefined.
 */
const MAIL_ACTIONS = {
  'mark-read': 'markRead',
  'mark-unread': 'markUnread',
  'move-to-inbox': 'moveToInbox',
  'move-to-archive': 'archive',
  'move-to-junk': 'junk',
  delete: 'delete',
}

/** The row outside the selection that the open menu is for. */
export const menuRowPid = ref<number | null>(null)

/** The rows of the last menu. `confirmed` holds all their mails, for the choices that the main process has asked about. */
let shown: { target: CommandTarget; confirmed: CommandTarget } | null = null

/** Of two rows that are clicked in quick succession, only the later one gets its menu. */
let clicked: MailGroup | null = null

/** A row outside the selection gets a menu of its own, and is not opened by that. */
export async function showMessageMenu(group: MailGroup): Promise<void> {
  // Set before the first await, so that a click during the loading below can be noticed after it.
  clicked = group
  const isSelected = selectedKeys.value.has(group.key)
  const groups = isSelected ? selectedGroups.value : [group]
  // `false` and `null` both become undefined. A row outside the selection is no part of the whole
  // view, even while that is selected.
  const whole = (isSelected && wholeView.value) || undefined
  const target = { ...targetOf(groups), wholeView: whole }
  const { leads } = target
  // For the whole view no groups are handed over, so the rest of its rows is not asked for by key.
  const { rest, unloadedOfSenders } = await loadGroupRest(whole ? [] : groups, shownQuery.value?.view.scope)
  // `loadGroupRest` leaves out the pids of the groups it is given, so a mail that is in the row
  // already does not come twice.
  const mails = [...target.mails, ...rest]
  const itemOf = await selectionItems(mails)
  const applies = (id: string) => isOffered(commandById(id), target) && commandById(id).isEnabled(target)
  const staysBehind = stayingMails(target)
  // Unloaded mails count as well. With one unread mail among ten the menu offers only to mark as
  // read; with none, only to mark as unread.
  const hasUnread = mails.some(mail => !mail.isSeen)
  const selectionDetails: SelectionItem[] = []
  // The iterator's `map` is lazy: a detail is built only when `inTurns` asks for the next one.
  // Mapping the array itself would build all of them in one go.
  await inTurns(mails.values().map(mail => selectionDetails.push(itemOf(mail))))

  // An older click ends here, before it can overwrite `shown` or the marked row of the later one.
  if (clicked !== group) return
  // `confirmed` already has the unloaded mails, so its `loadRest` is taken away: that one would
  // load them again and might ask the user a second time.
  shown = { target, confirmed: { ...target, mails, loadRest: undefined } }
  menuRowPid.value = isSelected ? null : group.mails[0]!.pid
  // The details and `movePids` cover the unloaded mails too, whereas `unitPids` has only the
  // loaded ones of each row. A row with three loaded and two further mails gives five details and
  // a unit of three. One lead in sent or drafts is enough to rule out blocking.
  const request: MessageMenuRequest = {
    selectedPids: leads.map(mail => mail.pid),
    selectionDetails,
    movePids: mails.filter(mail => !staysBehind(mail)).map(mail => mail.pid),
    rowCount: groups.length,
    isWholeView: whole !== undefined,
    showMarkAsRead: hasUnread,
    showMarkAsUnread: !hasUnread,
    canBlock: leads.every(mail => !['sent', 'drafts'].includes(roleOf(mail))),
    canArchive: applies('archive'),
    canMoveToJunk: applies('junk'),
    canMoveToInbox: applies('moveToInbox'),
    unitPids: groups.map(({ mails }) => mails.map(mail => mail.pid)),
    conversationPids: target.conversationPids,
    senderExpansion: { count: unloadedOfSenders },
  }
  await window.channelAPI.invoke('show-message-context-menu', JSON.stringify(request))
}

/** A row does not know the id of its snooze. */
async function selectionItems(mails: readonly MailSummary[]): Promise<(mail: MailSummary) => SelectionItem> {
  // The snoozes are fetched only when at least one mail has the role for it; otherwise each
  // `pendingSnoozeId` is null.
  const snoozes = mails.some(mail => roleOf(mail) === 'snoozed') ? await window.emailAPI.listSnoozes() : []
  const idByPid = new Map(
    snoozes.filter(({ status }) => status === 'pending').map(({ mail_pid, id }) => [mail_pid, id]),
  )
  return mail => ({ ...selectionItemOf(mail), pendingSnoozeId: idByPid.get(mail.pid) ?? null })
}

/** Carries out what the menu hands back, by the toolbar's commands, for as long as the main window lives. */
export function followMessageMenu(): void {
  // Does nothing as long as no menu has been shown. The result is handed back so that a caller can
  // fall through to another command.
  const run = (id: string, on: 'target' | 'confirmed' = 'target') =>
    shown && runCommand(commandById(id), shown[on])
  useEvent('message-context-menu-closed', () => (menuRowPid.value = null))
  // The second command runs only when the first gives back nothing truthy.
  useEvent('message-context-open-thread', () => run('editDraft') || run('openInWindow'))
  useEvent('message-context-compose', ({ type }) => run(COMPOSE_COMMANDS[type]))
  useEvent('message-context-open-redirect', () => run('redirect'))
  useEvent('message-context-snooze', ({ preset }) => {
    // Worked out again: the menu may have been open for a while.
    const at = computeSnoozePresetTimestamp(preset)
    // A preset that yields no time is dropped without a word.
    if (shown && at !== null) void attempt(() => snooze(shown!.confirmed, { at }))
  })
  useEvent('message-context-open-snooze-custom', () => run('snooze', 'confirmed'))
  useEvent('message-context-open-move-to-mailbox', () => run('move', 'confirmed'))
  useEvent('message-context-open-copy-to-mailbox', () => run('copy', 'confirmed'))
  useEvent('message-context-open-note-modal', () => run('note'))
  useEvent('message-context-run-mail-action', ({ action }) => run(MAIL_ACTIONS[action]))
  // The mails come from the last menu, so without one nothing is remembered. The tag event below
  // brings its own earlier state and needs no menu.
  useEvent(
    'message-context-marks',
    ({ mark, to, label }) => shown && rememberMarks(mark, to, label, shown.confirmed.mails),
  )
  useEvent('message-context-tag', ({ tagId, before }) => rememberTags([tagId], before))
  useEvent('message-context-no-way-back', forgetUndoSteps)
  useEvent('message-context-open-create-rule', createRuleFromMail)
  useEvent('contact-blocked-status-changed', tellOfBlock)
  useEvent('message-context-print', () => run('print'))
  useEvent('message-context-open-tags-management', () => window.windowAPI.openSettingsWindow('tags'))
  // The request id goes back with the answer, so that it can be matched to its question.
  useEvent('group-selection:confirm-expansion-request', async ({ requestId, count }) => {
    await window.channelAPI.invoke(
      'group-selection:confirm-expansion',
      await mayTakeUnloaded(count),
      requestId,
    )
  })
}

/** A block changes nothing that the list shows. */
function tellOfBlock(change: Parameters<ContactEvents['contact-blocked-status-changed']>[0]): void {
  // Changes without a `blocked` field, and those where it is false, get no message.
  if (!('blocked' in change && change.blocked)) return
  const { emails } = change
  const named = emails.slice(0, MAX_NAMED)
  // Five addresses give the first three and an entry that counts the other two. `slice` has made a
  // copy, so `emails` stays whole for the undo below.
  if (emails.length > MAX_NAMED) named.push(t('reading.more', { count: emails.length - MAX_NAMED }))
  const blocked = t('contactManagement.blocked')
  // The undo step unblocks all the addresses, not just those named in its text.
  if (useSetting(triageSettings.moveBlockedWhen).value === 'new_only')
    return void addUndoStep(
      blocked,
      () => Promise.all(emails.map(email => window.contactAPI.unblockContact(email))),
      named.join(', '),
    )
  // Their mails are on the way to another folder.
  forgetUndoSteps()
  useToast().success(named.join(', '), blocked)
}
