import { STAYING_ROLES } from '#main/actions/shared/stayingRoles.ts'
import { comparableAddress } from '#main/foundation/addresses/comparableAddress.ts'
import type { Mail } from '#main/foundation/records/Mail.ts'
import type { FollowUp, FollowUpRequest, ListedSnooze } from '#main/triage/channels.ts'
import { triageSettings } from '#main/triage/settings.ts'
import { computeSnoozePresetTimestamp } from '#main/triage/shared/snoozePresets.ts'
import { useConfirm } from '#pages/composables/useConfirm.ts'
import { showDialog } from '#pages/composables/useDialog.ts'
import { useEvent } from '#pages/composables/useEvent.ts'
import { useMailAccounts } from '#pages/composables/useMailAccounts.ts'
import { useSetting } from '#pages/composables/useSetting.ts'
import { useToast } from '#pages/composables/useToast.ts'
import { t } from '#pages/i18n.ts'
import { markLeaving, settleLeaving, shownUntil, whileReturning } from '#pages/mailCommands/leavingMails.ts'
import type { MailSummary } from '#pages/mailCommands/MailSummary.ts'
import { agreedTarget } from '#pages/mailCommands/moveMails.ts'
import {
  allMailsOf,
  type CommandTarget,
  liesWithOthers,
  roleOf,
  withoutOwnAnswer,
} from '#pages/mailCommands/target.ts'
import { rememberNote, rememberTags } from '#pages/mailCommands/undoMarks.ts'
import { noteReturn, whenBack, whereNow } from '#pages/mailCommands/undoMove.ts'
import {
  addHandedOverStep,
  addQuietUndoStep,
  addUndoStep,
  awaitStep,
  forgetUndoSteps,
} from '#pages/mailCommands/undoSteps.ts'
import { isWrittenByUser, personOf } from '#pages/people.ts'
import TagPicker from '#pages/tags/TagPicker.vue'
import { shortTime } from '#pages/times.ts'
import NoteDialog from './NoteDialog.vue'
import ReminderDialog, { type Reminder } from './ReminderDialog.vue'

const FOLLOW_UP_AFTER_DAYS = 3
const DAY_MS = 24 * 60 * 60 * 1000

/** The dialog waits for no answer: what is typed right behind the key is the name of a tag. */
export async function pickTags(selected: CommandTarget): Promise<void> {
  const target = await agreedTarget(selected)
  if (target.mails.length === 0) return
  const all = allMailsOf(target)
  const reading = all.then(mails => window.mailtagAPI.getTagsOfConversations(mails.map(mail => mail.pid)))
  const changedIds = new Set<number>()
  const [before] = await Promise.all([
    awaitStep(reading),
    showDialog(TagPicker, {
      loaded: target.mails,
      all: reading.then(() => all),
      conversationPids: target.conversationPids ?? [],
      onChange: (tagId: number) => changedIds.add(tagId),
    }),
  ])
  if (changedIds.size > 0) rememberTags([...changedIds], before)
}

export async function askAndSnooze(
  target: CommandTarget,
  presets?: { label: string; at: number }[],
): Promise<void> {
  const snoozed = new Set<number | null>(
    target.leads.filter(mail => roleOf(mail) === 'snoozed').map(({ pid }) => pid),
  )
  const snoozes = snoozed.size > 0 ? await window.emailAPI.listSnoozes() : []
  const earlier = snoozes.find(({ mail_pid }) => snoozed.has(mail_pid))
  const reminder = await showDialog<Reminder>(ReminderDialog, {
    title: t('triage.snooze.title'),
    verb: t('messageContextMenu.snooze'),
    help: t('dataLocation.snooze'),
    earlier,
    presets,
  })
  if (!reminder) return
  const { at, note, notify } = reminder
  // Of several mails, each keeps its own note unless the user has written another.
  await snooze(target, {
    at,
    note: note === (earlier?.note ?? null) ? undefined : note,
    notify: notify === (earlier?.notify !== 0) ? undefined : notify,
  })
}

/**
 * Of a conversation, the mails in the folder of the one that its row shows. Where that is the user's own answer, those
 * that it answers are meant: in the inbox, if any are left there.
 */
function meantBySnooze({ leads, cameUnread }: CommandTarget, mails: readonly MailSummary[]): MailSummary[] {
  const stays = (mail: MailSummary) => liesWithOthers(mail) || STAYING_ROLES.has(roleOf(mail))
  const leadsByThread = Map.groupBy(leads, lead => lead.thread_id)
  return [...Map.groupBy(mails, mail => mail.thread_id)].flatMap(([threadId, conversation]) => {
    // The row of a sender stands for several conversations.
    let shown = leadsByThread.get(threadId) ?? leads
    const others = conversation.filter(mail => !stays(mail))
    if (others.length > 0 && shown.every(stays))
      shown = [others.find(mail => roleOf(mail) === 'inbox') ?? others[0]!]
    const folders = new Set(shown.map(mail => mail.mailbox_id))
    return conversation.filter(mail => folders.has(mail.mailbox_id) && !cameUnread?.(mail))
  })
}

/** A mail that is snoozed already keeps its note and its notification where none is given. */
export async function snooze(
  selected: CommandTarget,
  { at, note, notify }: Pick<Reminder, 'at'> & Partial<Reminder>,
): Promise<void> {
  const target = withoutOwnAnswer(selected)
  const leavingOf = (mails: readonly MailSummary[]) =>
    target.keepsMovedMails ? [] : mails.filter(mail => roleOf(mail) !== 'snoozed').map(({ pid }) => pid)
  // Before the others are read: the next key is meant for the next row.
  const hidden = target.mayAsk ? [] : leavingOf(meantBySnooze(target, target.mails))
  markLeaving(hidden)
  let mails: MailSummary[] = []
  try {
    mails = meantBySnooze(target, await awaitStep(allMailsOf(target)))
  } finally {
    const stay = new Set(hidden).difference(new Set(mails.map(({ pid }) => pid)))
    if (stay.size > 0) settleLeaving([...stay], [...stay])
  }
  if (mails.length === 0) return
  const inSnoozed = new Set(mails.filter(mail => roleOf(mail) === 'snoozed').map(({ pid }) => pid))
  const earlier = inSnoozed.size > 0 ? window.emailAPI.listSnoozes() : []
  const leaving = leavingOf(mails)
  const closesWindow = target.isOwnWindow && leaving.length > 0
  const message = t('reading.history.snoozed', { time: shortTime(at) })
  const snoozed = new Set<number>()
  const schedule = async () => {
    try {
      await earlier
      await whenBack(mails)?.then(() => markLeaving(leaving))
      const mailPids = mails.map(({ pid }) => pid)
      const { snoozedPids, refusal } = await window.emailAPI.scheduleSnoozes({
        mailPids,
        wake_at: at,
        note,
        notify,
      })
      for (const pid of snoozedPids) snoozed.add(pid)
      if (closesWindow && snoozed.size > 0)
        await window.windowAPI.offerUndoInMain({ snoozedPids, message, handedOverAs: addHandedOverStep() })
      if (refusal) {
        const needsConnection = refusal === 'mailbox-needs-connection'
        useToast().error(t(needsConnection ? 'triage.snooze.needsConnection' : 'triage.snooze.failed'))
      }
    } finally {
      settleLeaving(
        leaving,
        leaving.filter(pid => !snoozed.has(pid)),
      )
      if (snoozed.size === 0) step?.drop()
    }
  }
  markLeaving(leaving)
  const takeBack = async () => {
    await whileReturning(leaving, async () => {
      await shownUntil(leaving, scheduled)
      await undoSnooze(snoozed, await earlier, inSnoozed)
    })
    return whereNow(mails.map(mail => mail.mailbox_id))
  }
  // At once, or an undo that comes early would take back what was done before.
  const step = closesWindow ? null : addUndoStep(message, () => noteReturn(mails, takeBack()))
  const scheduled = schedule()
  await scheduled
}

/** Those of conversations whose own windows have closed with them. */
export function takeOverSnoozes(): void {
  useEvent('offer-undo', done => {
    if (!('snoozedPids' in done)) return
    const takeBack = () => undoSnooze(new Set(done.snoozedPids))
    addUndoStep(done.message, takeBack, undefined, done.handedOverAs)
  })
}

/** What was snoozed before gets its earlier time back, unless that is over by now; the others come back themselves. */
async function undoSnooze(
  pids: ReadonlySet<number>,
  earlier: readonly ListedSnooze[] = [],
  inSnoozed: ReadonlySet<number> = new Set(),
): Promise<void> {
  const { emailAPI } = window
  const before = new Map(earlier.map(snooze => [snooze.id, snooze]))
  const toWake: number[] = []
  for (const { id, mail_pid, status } of await emailAPI.listSnoozes()) {
    if (status !== 'pending' || mail_pid === null || !pids.has(mail_pid)) continue
    const snooze = before.get(id)
    // The device that put it there knows when it comes back.
    if (!snooze && inSnoozed.has(mail_pid)) await emailAPI.cancelSnooze(id)
    else if (!snooze || !(await emailAPI.scheduleSnooze({ ...snooze, mailPid: mail_pid })).ok) toWake.push(id)
  }
  const { attempted, success } = await emailAPI.unsnoozeMany(toWake, false)
  if (success < attempted) throw new Error(`${attempted - success} snoozed mails could not be moved back`)
}

export async function askForFollowUp(mail: Mail): Promise<void> {
  const addressesOf = (people: Mail['mail_to']) => people.map(entry => personOf(entry).address.toLowerCase())
  const readers = addressesOf([...mail.mail_to, ...mail.mail_cc])
  // Who fills in a web form answers from an address of his own. That of a mailing list is everybody's.
  const awaited = (await isWrittenByUser(mail))
    ? [...readers, ...addressesOf(mail.mail_bcc)]
    : [
        ...addressesOf(mail.mail_from),
        ...addressesOf(mail.mail_replyto).filter(address => !readers.includes(address)),
      ]
  return setFollowUp({ mailPid: mail.pid }, awaited)
}

export async function setFollowUp(
  mail: Omit<FollowUpRequest, 'remind_at' | 'tracked_recipients'>,
  addresses: readonly string[],
): Promise<void> {
  const named = [...new Set(addresses.filter(Boolean).map(address => address.toLowerCase()))]
  // Whoever sends himself a copy does not wait for his own answer.
  const others = named.filter(
    address => !useMailAccounts().ownAddresses.value.has(comparableAddress(address)),
  )
  const pending = (await window.emailAPI.listPendingFollowUps()).filter(({ status }) => status === 'pending')
  const replaced = pending.find(({ mail_pid }) => mail_pid !== null && mail_pid === mail.mailPid)
  const reminder = await showDialog<Reminder>(ReminderDialog, {
    title: t('triage.followUp.title'),
    verb: t('triage.followUp.verb'),
    help: t('dataLocation.followUp'),
    proposed: computeSnoozePresetTimestamp('tomorrow', Date.now() + (FOLLOW_UP_AFTER_DAYS - 1) * DAY_MS),
    addresses: others.length > 0 ? others : named,
    earlier: replaced,
  })
  if (!reminder) return
  const { at, awaited, note, notify } = reminder
  const request = { ...mail, remind_at: at, tracked_recipients: awaited, note, notify }
  const id = await awaitStep(schedule(request))
  if (!id) return void useToast().error(t('triage.followUp.failed'))
  addUndoStep(t('reading.history.followUpSet', { time: shortTime(at) }), async () => {
    const isBack =
      (replaced && (await setAgain(replaced))) || (await window.emailAPI.cancelFollowUp(presentId(id)))
    if (!isBack) throw reminderGone()
  })
}

/** Returns the id of the new reminder, which is the highest; 0 when none was set. */
async function schedule(request: FollowUpRequest): Promise<number> {
  const isSet = await window.emailAPI.scheduleFollowUp(request)
  return isSet ? Math.max(0, ...(await window.emailAPI.listPendingFollowUps()).map(({ id }) => id)) : 0
}

const reminderGone = () => new Error('The reminder has come or was cancelled')

/** For each reminder that an undo has set again, its new id: earlier steps know the old one. */
const idsSetAgain = new Map<number, number>()

function presentId(id: number): number {
  const next = idsSetAgain.get(id)
  return next ? presentId(next) : id
}

/** False when its time has passed. */
async function setAgain(followUp: FollowUp): Promise<boolean> {
  const id = await schedule({ ...followUp, mailPid: followUp.mail_pid })
  if (id) idsSetAgain.set(followUp.id, id)
  return Boolean(id)
}

export async function cancelFollowUp(followUp: FollowUp): Promise<void> {
  if (!(await awaitStep(window.emailAPI.cancelFollowUp(followUp.id)))) return
  addQuietUndoStep(async () => {
    if (!(await setAgain(followUp))) throw reminderGone()
  }, t('triage.followUp.cancel'))
}

export async function dismissFollowUp({ id }: FollowUp): Promise<void> {
  if (await awaitStep(window.emailAPI.dismissFollowUp(id))) forgetUndoSteps()
}

export async function rescheduleFollowUp({ id, remind_at }: FollowUp): Promise<void> {
  const reminder = await showDialog<Reminder>(ReminderDialog, {
    title: t('triage.followUp.title'),
    verb: t('triage.followUp.verb'),
    help: t('dataLocation.followUp'),
    proposed: remind_at > Date.now() ? remind_at : undefined,
    asksOnlyTime: true,
  })
  if (!reminder) return
  if (!(await awaitStep(window.emailAPI.rescheduleFollowUp(id, reminder.at))))
    return void useToast().error(t('triage.followUp.failed'))
  addQuietUndoStep(async () => {
    if (!(await window.emailAPI.rescheduleFollowUp(presentId(id), remind_at))) throw reminderGone()
  }, t('triage.followUp.reschedule'))
}

export const editNote = (mail: Pick<MailSummary, 'pid' | 'note'>): Promise<void> =>
  showDialog(NoteDialog, { mail })

export async function deleteNote(mail: Pick<MailSummary, 'pid' | 'note'>): Promise<void> {
  const question = {
    title: t('triage.note.deleteQuestion'),
    confirmLabel: t('common.delete'),
    variant: 'danger',
  } as const
  if (useSetting(triageSettings.confirmDeleteNote).value && !(await useConfirm().confirm(question))) return
  const { success } = await awaitStep(window.emailAPI.setMailNote({ mailPid: mail.pid, note: null }))
  if (success) rememberNote(mail)
  else useToast().error(t('triage.note.failed'))
}
