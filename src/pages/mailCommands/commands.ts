/*
 * Keeps everything that can be done with mail in one table, whose rows say how a command looks,
 * when it applies and what it does to a CommandTarget. `runCommand` asks a row whether it is
 * offered and enabled, and only then starts it. A whole view cannot be handled like selected rows,
 * so some commands pass it on to a job and others are disabled for it. Changes of marks share one
 * path that notes the old state for undo before it changes anything, and commands that need more
 * than a list row holds read the stored mail first.
 */
import {
  AlarmClock,
  AppWindow,
  Archive,
  BellRing,
  Code,
  Copy,
  CornerUpRight,
  Download,
  Flag,
  FlagOff,
  FolderInput,
  Forward,
  type IconNode,
  Inbox,
  Keyboard,
  ListTree,
  Mail as MailIcon,
  MailOpen,
  NotebookPen,
  OctagonAlert,
  PencilLine,
  Pin,
  PinOff,
  Printer,
  RefreshCw,
  Reply,
  ReplyAll,
  Search,
  Send,
  SquareCheckBig,
  SquarePen,
  Tag,
  Trash2,
  Undo2,
  Workflow,
} from 'lucide'
import { defineAsyncComponent } from 'vue'
import { actionSettings } from '#main/actions/settings.ts'
import type { SourceMailPayload } from '#main/compose/channels.ts'
import type { MailMark, MarkState } from '#main/desktop/channels.ts'
import { FLAG_COLOR_META, type FlagColor, getEnabledFlagColors } from '#main/foundation/flags/flagColors.ts'
import { Mail } from '#main/foundation/records/Mail.ts'
import type { MessageKey } from '#main/i18n/mainI18n.ts'
import { prefixedSubject } from '#main/mime/shared/subjectPrefix.ts'
import { listSettings } from '#main/search/settings.ts'
import { tagSettings } from '#main/tags/settings.ts'
import { triageSettings } from '#main/triage/settings.ts'
import { offeredSnoozePresets } from '#main/triage/shared/snoozePresets.ts'
import { saveAsEml } from '#pages/backup/fileActions.ts'
import { openComposeWindow } from '#pages/betweenWindows/typedAhead.ts'
import type { MenuItem } from '#pages/components/Menu.vue'
import { attempt } from '#pages/composables/attempt.ts'
import { showDialog } from '#pages/composables/useDialog.ts'
import { useOnlineState } from '#pages/composables/useOnlineState.ts'
import { useSetting } from '#pages/composables/useSetting.ts'
import { useToast } from '#pages/composables/useToast.ts'
import { showShortcuts } from '#pages/help/helpDialogs.ts'
import { t } from '#pages/i18n.ts'
import { isOwnIn, isWrittenByUser, personOf } from '#pages/people.ts'
import { askAndRunRule } from '#pages/rules/ruleCommands.ts'
import { shortTime } from '#pages/times.ts'
import { askAndSnooze, askForFollowUp, editNote, pickTags, snooze } from '#pages/triage/triageActions.ts'
import { askAndCopy, askAndMove, file } from './filing.ts'
import type { MailSummary } from './MailSummary.ts'
import { setFlag, setSeen } from './markMails.ts'
import { deleteForGood, moveToInbox } from './moveMails.ts'
import {
  allLieIn,
  allMailsOf,
  areDrafts,
  type CommandTarget,
  columnsOf,
  hasFolderFor,
  haveAccount,
  withLatestRead,
  withoutOwnAnswer,
} from './target.ts'
import { rememberMarks } from './undoMarks.ts'
import { awaitStep, canUndo, undoLatest } from './undoSteps.ts'
import { runOnWholeView } from './wholeViewJob.ts'

type Place = 'answer' | 'file' | 'mark' | 'treat' | 'passOn' | 'view'

export interface MailCommand {
  id: string
  label: MessageKey
  icon: IconNode
  /** A key such as "Mod+Shift+R", where Mod is Ctrl or Cmd. Of two commands with one key, the offered one runs. */
  key?: string
  /** Its group in the toolbar or in the More menu; without a place it has only its key or a button of its own. */
  place?: Place | ((target: CommandTarget) => Place)
  /** Its key also works while the keyboard is in a field, since nothing there could mean it. */
  inFields?: true
  /** False hides it: its feature is off, or its opposite applies. */
  isOffered?(target: CommandTarget): boolean
  /**
   * Has no default, unlike `isOffered`, so each command must say what it needs. `run` may rely on
   * it, as where it takes the first lead without a check.
   */
  isEnabled(target: CommandTarget): boolean
  /**
   * May return a promise; `runCommand` does not wait for it.
   */
  run(target: CommandTarget): unknown
  /** With choices its button opens a menu, and only its key calls `run`. */
  choices?(target: CommandTarget, now: number): MenuItem[]
}

const SourceDialog = defineAsyncComponent(() => import('#pages/backup/SourceDialog.vue'))

/**
 * These tests stand above the table because its rows name them directly, and a const cannot be
 * read before its own line has run.
 */
const always = () => true
const anySelection = ({ leads }: CommandTarget) => leads.length > 0
/** For what the main process cannot do to a whole view. */
const someRows = (target: CommandTarget) => anySelection(target) && !target.wholeView
/**
 * A whole view is never one row, even when a single lead stands for it.
 */
const oneRow = (target: CommandTarget) => someRows(target) && target.leads.length === 1
/**
 * Answering needs a mail to answer besides the single row, so `toAnswer` must not be null.
 */
const oneToAnswer = (target: CommandTarget) => oneRow(target) && target.toAnswer !== null
/**
 * One such mail is enough, here and in the next two tests. With no mails they are false, so a
 * command that asks for the opposite is offered and must be held back by `isEnabled`.
 */
const hasUnread = ({ mails }: CommandTarget) => mails.some(mail => !mail.isSeen)
const hasFlag = ({ mails }: CommandTarget) => mails.some(mail => mail.isFlagged)
const hasPin = ({ mails }: CommandTarget) => mails.some(mail => mail.isPinned)
/** What lies there by mistake needs its way back in sight. */
const wasPutAway = (target: CommandTarget) =>
  ['archive', 'junk', 'trash'].some(role => allLieIn(role, target))
/**
 * The setting is read at each call, not once at load, so a change of it counts from the next
 * question on.
 */
const pinsAreOn = () => useSetting(listSettings.pinToTopEnabled).value
const flagColors = () => getEnabledFlagColors(useSetting(actionSettings.disabledFlagColors).value)

/** Everything that can be done with mail. The toolbar, its More menu and the keys are made from this table. */
export const MAIL_COMMANDS: readonly MailCommand[] = [
  {
    id: 'newMail',
    label: 'mailCommands.newMail',
    icon: SquarePen,
    key: 'Mod+N',
    inFields: true,
    isEnabled: always,
    // Needs no selection: the new mail starts from the account in view.
    run: ({ accountInView }) => openComposeWindow({ type: 'new', mailAccountId: accountInView }),
  },
  {
    id: 'search',
    label: 'search.command',
    icon: Search,
    key: 'Mod+F',
    inFields: true,
    isEnabled: always,
    // Selects what was searched before, so that typing replaces it. Without a search field in the
    // page nothing happens.
    run: () => document.querySelector<HTMLInputElement>('[role=search] input')?.select(),
  },
  {
    id: 'sync',
    label: 'mailCommands.sync',
    icon: RefreshCw,
    key: 'F5',
    inFields: true,
    isEnabled: () => useOnlineState().isOnline.value,
    run: () => window.emailAPI.syncAllMailsFromImap(),
  },
  {
    id: 'undo',
    label: 'mailCommands.undo',
    icon: Undo2,
    key: 'Mod+Z',
    isEnabled: () => canUndo.value,
    run: undoLatest,
  },
  {
    id: 'editDraft',
    label: 'mailCommands.editDraft',
    icon: PencilLine,
    place: 'answer',
    isOffered: areDrafts,
    isEnabled: oneRow,
    run: target => compose('editdraft', target),
  },
  {
    id: 'reply',
    label: 'messageContextMenu.reply',
    icon: Reply,
    key: 'Mod+R',
    place: 'answer',
    // For drafts, editing takes the place of replying: the two are offered under opposite
    // conditions.
    isOffered: target => !areDrafts(target),
    isEnabled: oneToAnswer,
    // `compose` takes the first lead, so the target has to be adjusted before it is handed over.
    run: target => compose('reply', withLatestRead(target)),
  },
  {
    id: 'replyAll',
    label: 'messageContextMenu.replyAll',
    icon: ReplyAll,
    key: 'Mod+Shift+R',
    place: 'answer',
    // Unlike Reply, this stays in sight for a draft and is only disabled.
    isEnabled: target => oneToAnswer(target) && !areDrafts(target),
    run: target => compose('replyall', withLatestRead(target)),
  },
  {
    id: 'forward',
    label: 'messageContextMenu.forward',
    icon: Forward,
    key: 'Mod+L',
    place: 'answer',
    isEnabled: oneToAnswer,
    run: target => compose('forward', withLatestRead(target)),
  },
  {
    id: 'archive',
    label: 'messageContextMenu.moveToArchive',
    icon: Archive,
    key: 'Mod+E',
    // Trades places with "move to inbox": once the mails lie in archive, junk or trash, the way
    // back moves to the filing group and this one to the other.
    place: target => (wasPutAway(target) ? 'treat' : 'file'),
    // Needs a folder to go to, and is pointless when all of the mails already lie there.
    isEnabled: target => hasFolderFor('archive', target) && !allLieIn('archive', target),
    run: target => file(withoutOwnAnswer(target), 'archive'),
  },
  {
    id: 'moveToInbox',
    label: 'messageContextMenu.moveToInbox',
    icon: Inbox,
    key: 'Mod+Shift+J',
    place: target => (wasPutAway(target) ? 'file' : 'treat'),
    isOffered: target => !allLieIn('inbox', target),
    isEnabled: target => hasFolderFor('inbox', target),
    // A whole view goes to the job; selected rows are moved directly.
    run: target => (target.wholeView ? runOnWholeView(target.wholeView, 'inbox') : moveToInbox(target)),
  },
  {
    id: 'delete',
    label: 'messageContextMenu.delete',
    icon: Trash2,
    key: 'Delete',
    place: 'file',
    isEnabled: anySelection,
    // Only selected rows that all lie in the trash are deleted for good. A whole view is filed to
    // the trash, even when its rows lie there already.
    run: target =>
      !target.wholeView && allLieIn('trash', target) ? deleteForGood(target) : file(target, 'trash'),
  },
  {
    id: 'move',
    label: 'messageContextMenu.moveToMailbox',
    icon: FolderInput,
    key: 'Mod+Shift+M',
    place: 'file',
    isEnabled: haveAccount,
    run: askAndMove,
  },
  {
    id: 'flag',
    label: 'messageContextMenu.flag',
    icon: Flag,
    key: 'Mod+Shift+L',
    place: 'mark',
    isEnabled: someRows,
    // The key works as a switch. If one of three mails has a flag, it is taken from all three; if
    // none has, they get the first enabled colour, or red when every colour is disabled.
    run: target => flag(target, hasFlag(target) ? null : (flagColors()[0] ?? 'red')),
    choices: target => [
      ...flagColors().map(color => ({
        label: t(FLAG_COLOR_META[color].labelKey),
        icon: Flag,
        color: FLAG_COLOR_META[color].hex,
        // A choice does not pass through `runCommand`, so it brings its own `attempt`.
        run: () => attempt(() => flag(target, color)),
      })),
      {
        label: t('messageContextMenu.removeFlag'),
        icon: FlagOff,
        disabled: !hasFlag(target),
        run: () => attempt(() => flag(target, null)),
      },
    ],
  },
  {
    id: 'tags',
    label: 'messageContextMenu.tags',
    icon: Tag,
    key: 'Mod+T',
    place: 'mark',
    isOffered: () => useSetting(tagSettings.enabled).value,
    isEnabled: someRows,
    run: pickTags,
  },
  {
    id: 'snooze',
    label: 'messageContextMenu.snooze',
    icon: AlarmClock,
    key: 'Mod+Shift+S',
    place: 'mark',
    isOffered: () => useSetting(triageSettings.snoozeEnabled).value,
    isEnabled: target => someRows(target) && haveAccount(target) && !allLieIn('drafts', target),
    // The key has no menu that was opened at some moment, so the presets are reckoned from now.
    // The choices below use the time their caller gives.
    run: target => askAndSnooze(target, snoozePresets(Date.now())),
    choices: (target, now) => [
      ...snoozePresets(now).map(({ label, at }) => ({
        label,
        shortcut: shortTime(at),
        // The menu's place for a key shows the time at which the mail would come back.
        run: () => attempt(() => snooze(target, { at })),
      })),
      { label: t('messageContextMenu.snoozeCustom'), run: () => attempt(() => askAndSnooze(target)) },
    ],
  },
  {
    id: 'markRead',
    label: 'messageContextMenu.markAsRead',
    icon: MailOpen,
    key: 'Mod+Shift+U',
    place: 'treat',
    // The rows at hand cannot tell whether a whole view holds unread mail, so there it is offered
    // in any case.
    isOffered: target => hasUnread(target) || target.wholeView !== undefined,
    isEnabled: anySelection,
    run: target =>
      target.wholeView
        ? runOnWholeView(target.wholeView, 'seen')
        : mark('seen', true, 'messageContextMenu.markAsRead', target, mails => setSeen(mails, true)),
  },
  {
    id: 'markUnread',
    label: 'messageContextMenu.markAsUnread',
    icon: MailIcon,
    key: 'Mod+Shift+U',
    place: 'treat',
    // With several rows both directions can be offered: of three rows with one unread, the user
    // may mark all read or all unread. A single row with nothing unread gets only this one.
    isOffered: target => !hasUnread(target) || target.leads.length > 1,
    isEnabled: anySelection,
    run: target =>
      target.wholeView
        ? runOnWholeView(target.wholeView, 'unseen')
        : mark('seen', false, 'messageContextMenu.markAsUnread', target, mails => setSeen(mails, false)),
  },
  {
    id: 'junk',
    label: 'messageContextMenu.moveToJunk',
    icon: OctagonAlert,
    key: 'Mod+J',
    place: 'treat',
    isOffered: target => !allLieIn('junk', target),
    isEnabled: target => hasFolderFor('junk', target),
    run: target => file(target, 'junk'),
  },
  {
    id: 'pin',
    label: 'messageContextMenu.pinToTop',
    icon: Pin,
    place: 'treat',
    // Pin and Unpin exclude each other. If only some of the mails are pinned, Unpin is the one
    // offered.
    isOffered: target => pinsAreOn() && !hasPin(target),
    isEnabled: someRows,
    run: target =>
      mark('pin', true, 'messageContextMenu.pinToTop', target, async mails => {
        // Mails can be left out of the pinning. If one of three is, the user is warned with the
        // count 1.
        const { skipped: count } = await window.emailAPI.bulkSetPin(columnsOf(mails).pids, true)
        if (count > 0)
          useToast().warning(
            t('mainProcess.toast.pinNoMessageId', { count }),
            t('mainProcess.toast.pinTitle'),
          )
        // False keeps `mark` from announcing a success after the warning.
        return count === 0
      }),
  },
  {
    id: 'unpin',
    label: 'messageContextMenu.unpin',
    icon: PinOff,
    place: 'treat',
    isOffered: target => pinsAreOn() && hasPin(target),
    isEnabled: someRows,
    // Without `loadRest` the target has no way to fetch more mails, and the filter then sends only
    // the pinned ones, so the others are not touched.
    run: target =>
      mark('pin', false, 'messageContextMenu.unpin', { ...target, loadRest: undefined }, mails =>
        window.emailAPI.bulkSetPin(columnsOf(mails.filter(mail => mail.isPinned)).pids, false),
      ),
  },
  {
    id: 'note',
    label: 'messageContextMenu.note',
    icon: NotebookPen,
    place: 'treat',
    isOffered: () => useSetting(triageSettings.notesEnabled).value,
    isEnabled: oneRow,
    // The note is edited from the stored mail, since the row may not have it.
    run: async target => editNote(await wholeLead(target)),
  },
  {
    id: 'followUp',
    label: 'triage.followUp.command',
    icon: BellRing,
    place: 'treat',
    isOffered: () => useSetting(triageSettings.followUpEnabled).value,
    isEnabled: oneRow,
    run: async target => askForFollowUp(await wholeLead(target)),
  },
  {
    id: 'redirect',
    label: 'redirect.command',
    icon: CornerUpRight,
    place: 'passOn',
    isOffered: target => !allLieIn('drafts', target),
    isEnabled: oneToAnswer,
    // The order matters: first the mail to pass on is settled, then that one is read in full.
    run: async target => redirect(await wholeLead(withLatestRead(target))),
  },
  {
    id: 'runRule',
    label: 'rules.command',
    icon: Workflow,
    place: 'treat',
    isEnabled: someRows,
    run: askAndRunRule,
  },
  {
    id: 'resend',
    label: 'mailCommands.resend',
    icon: Send,
    place: 'passOn',
    isOffered: target => allLieIn('sent', target),
    isEnabled: oneRow,
    run: async target => {
      const mail = await wholeLead(target)
      // A mail that somebody else wrote is redirected once more, because composing it again would
      // start a new mail from the user.
      return (await wasRedirected(mail)) ? redirect(mail) : compose('resend', target)
    },
  },
  {
    id: 'copy',
    label: 'messageContextMenu.copyToMailbox',
    icon: Copy,
    place: 'treat',
    isEnabled: someRows,
    run: askAndCopy,
  },
  {
    id: 'openInWindow',
    label: 'mailCommands.openInWindow',
    icon: AppWindow,
    key: 'Mod+O',
    place: 'view',
    isOffered: target => !target.isOwnWindow,
    isEnabled: oneRow,
    // `isEnabled` lets just one row through, so the lead exists. `answersLatest` is true only for
    // exactly one entry in `conversationPids` while `keepsMovedMails` is unset; a missing list
    // makes it false.
    run: ({ leads: [lead], accountInView, conversationPids, keepsMovedMails }) =>
      window.windowAPI.openThreadWindow({
        mailPid: lead!.pid,
        subject: lead!.subject,
        accountInView,
        answersLatest: !keepsMovedMails && conversationPids?.length === 1,
      }),
  },
  {
    id: 'sendTo',
    label: 'integrations.sendTo.command',
    icon: SquareCheckBig,
    place: 'passOn',
    isEnabled: oneRow,
    // The dialog's code is loaded on use, as is that of printing and redirecting below.
    run: async target =>
      showDialog((await import('#pages/integrations/SendToDialog.vue')).default, {
        mail: await wholeLead(target),
      }),
  },
  {
    id: 'print',
    label: 'messageContextMenu.print',
    icon: Printer,
    key: 'Mod+P',
    place: 'view',
    isEnabled: oneToAnswer,
    // Prints the mail that an answer would go to, which need not be the row's own.
    run: async target =>
      (await import('#pages/reading/printing.ts')).printMail(withLatestRead(target).leads[0]!.pid),
  },
  {
    id: 'shortcuts',
    label: 'shortcuts.title',
    icon: Keyboard,
    key: 'Mod+/',
    inFields: true,
    isEnabled: always,
    run: showShortcuts,
  },
  {
    id: 'saveAsEml',
    label: 'messageContextMenu.saveAs',
    icon: Download,
    place: 'view',
    isEnabled: oneRow,
    run: ({ leads }) => saveAsEml(leads[0]!),
  },
  {
    id: 'source',
    label: 'backup.source.showSource',
    icon: Code,
    key: 'Mod+Alt+U',
    place: 'view',
    isEnabled: oneRow,
    run: ({ leads }) => showDialog(SourceDialog, { pid: leads[0]!.pid }),
  },
  {
    id: 'headers',
    label: 'backup.source.showHeaders',
    icon: ListTree,
    place: 'view',
    isEnabled: oneRow,
    run: ({ leads }) => showDialog(SourceDialog, { pid: leads[0]!.pid, onlyHeaders: true }),
  },
]

/**
 * The id must be one of the table's: the type promises a command, and nothing checks that at run
 * time.
 */
export const commandById = (id: string): MailCommand => MAIL_COMMANDS.find(command => command.id === id)!

/**
 * A command without a test of its own is offered for every target.
 */
export const isOffered = (command: MailCommand, target: CommandTarget): boolean =>
  command.isOffered?.(target) ?? true

/** Runs the command if it applies, and returns whether it does. */
export function runCommand(command: MailCommand, target: CommandTarget): boolean {
  // Both tests count. A single draft may pass Reply's `isEnabled`, and only `isOffered` keeps its
  // key from answering it.
  const applies = isOffered(command, target) && command.isEnabled(target)
  // Not awaited, so true means that the command was started, not that it has succeeded.
  if (applies) void attempt(() => command.run(target))
  return applies
}

/**
 * Stands below the table, as `flag` and `redirect` do, so the rows may use it only inside
 * functions that run later. Naming it directly as a row's value would fail while the module loads.
 */
const snoozePresets = (now: number) =>
  offeredSnoozePresets(now).map(({ label, at }) => ({ label: t(label), at }))

/**
 * Null stands for "no flag", both in what is remembered for undo and in what is set.
 */
const flag = (target: CommandTarget, color: FlagColor | null) =>
  mark('flag', color, color ? 'messageContextMenu.flag' : 'messageContextMenu.removeFlag', target, mails =>
    setFlag(mails, color),
  )

/**
 * The common path of flag, pin and read marks. `change` reports failure by returning exactly
 * false; then nothing is announced, while any other answer, even undefined, counts as done.
 */
async function mark(
  kind: MailMark,
  to: MarkState,
  label: MessageKey,
  target: CommandTarget,
  change: (mails: MailSummary[]) => Promise<unknown>,
): Promise<void> {
  // The full set of mails is needed first, because undo must know each one that changes. Their
  // marks are remembered before `change` runs, since afterwards the old state could be gone.
  const mails = await awaitStep(allMailsOf(target))
  rememberMarks(kind, to, t(label), mails)
  if ((await change(mails)) === false) return
  useToast().add({
    type: 'success',
    message: t(`mailCommands.told.${kind}.${to ? 'on' : 'off'}`),
    isOnlySpoken: true,
    timeoutMs: 1_000,
  })
}

/** As it is stored now: with its recipients, which no list brings, and the note that a row out of sight may lack. */
async function wholeLead({ leads: [lead] }: CommandTarget): Promise<Mail> {
  // Asks for a single mail, the first lead, so the caller must make sure that there is one.
  const [mail] = await window.emailAPI.getOpenMails([lead!.pid])
  // The mail may have been deleted since its row was drawn. Throwing ends the command before a
  // dialog opens on nothing.
  if (!mail) throw new Error('The mail is gone')
  // Null stands after the spread so that it replaces whatever body the answer carries.
  return new Mail({ ...mail, mail_body: null })
}

const redirect = async (mail: Mail) =>
  showDialog((await import('#pages/sending/RedirectDialog.vue')).default, { mail })

/** Of a mail in Sent: another has written it to the user. The sender alone doesn't tell, since addresses come and go. */
async function wasRedirected(mail: Mail): Promise<boolean> {
  // Only To and Cc are looked at.
  const readers = [...mail.mail_to, ...mail.mail_cc]
  const isToUser = readers.some(reader => isOwnIn(mail.mail_account_id, personOf(reader).address))
  // The cheap test goes first, and the question about the author is asked only if the user is
  // among the readers. A mail that the user wrote to their own address gives false and is composed
  // again.
  return isToUser && !(await isWrittenByUser(mail))
}

/**
 * Uses the first lead only, which is why the commands that call it are enabled for one row.
 */
function compose(type: SourceMailPayload['type'] | 'editdraft', { leads }: CommandTarget): Promise<void> {
  const { pid, subject, mail_account_id } = leads[0]!
  return openComposeWindow({
    type,
    mailPid: pid,
    mailAccountId: mail_account_id,
    threadSubject: prefixedSubject(subject, type),
  })
}
