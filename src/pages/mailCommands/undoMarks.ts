import type { MailMark, MarkState } from '#main/desktop/channels.ts'
import type { FlagColor } from '#main/foundation/flags/flagColors.ts'
import type { Mail } from '#main/foundation/records/Mail.ts'
import type { TagsOfMail } from '#main/tags/channels.ts'
import { t } from '#pages/i18n.ts'
import type { MailSummary } from '#pages/mailCommands/MailSummary.ts'
import { tagsWholeConversations } from '#pages/tags/tagActions.ts'
import { writeFlag, writeSeen } from './markMails.ts'
import { readAgain } from './readAgain.ts'
import { columnsOf } from './target.ts'
import { addQuietUndoStep } from './undoSteps.ts'

/** Until then the rows may not show yet what a command has set. */
const SETTLED_MS = 20_000

/** For a command that is about to mark these mails. The list shows what it does, so only the undo tells of it. */
export function rememberMarks(
  mark: MailMark,
  to: MarkState,
  label: string,
  before: readonly MailSummary[],
): void {
  if (before.length === 0) return
  const markedAt = performance.now()
  addQuietUndoStep(
    async () => {
      const now = await readAgain(before)
      const changes = before.flatMap((mail): Change[] => {
        const current = now.get(mail.pid)
        return current ? [[mail, current]] : []
      })
      return RESTORE[mark](performance.now() - markedAt < SETTLED_MS ? changes : ownAmong(changes, mark, to))
    },
    label.replace('…', ''),
  )
}

type Change = [before: MailSummary, now: Mail]

const STATE = {
  seen: (mail: MailSummary) => mail.isSeen,
  flag: (mail: MailSummary) => (mail.isFlagged ? ((mail.flag_color as FlagColor | null) ?? 'red') : null),
  pin: (mail: MailSummary) => mail.isPinned,
} satisfies Record<MailMark, (mail: MailSummary) => MarkState>

/** Without the mails that have been marked otherwise since, mostly on another device. Throws when that leaves none. */
function ownAmong(changes: Change[], mark: MailMark, to: MarkState): Change[] {
  const changed = changes.filter(([before, now]) => STATE[mark](before) !== STATE[mark](now))
  const own = changed.filter(([before, now]) => STATE[mark](before) !== to && STATE[mark](now) === to)
  if (own.length === 0 && changed.length > 0) throw new Error('The mails have been marked otherwise since')
  return own
}

function restoring<State>(
  stateOf: (before: MailSummary) => State,
  write: (mails: Mail[], state: State) => Promise<unknown>,
) {
  return async (changes: Change[]) => {
    const answers: unknown[] = []
    for (const [state, group] of Map.groupBy(changes, ([before]) => stateOf(before))) {
      const mails = group.map(([, now]) => now)
      answers.push(await write(mails, state))
    }
    return !answers.includes(false)
  }
}

const restorePins = restoring(STATE.pin, (mails, isPinned) =>
  window.emailAPI.bulkSetPin(columnsOf(mails).pids, isPinned),
)

const RESTORE: Record<MailMark, ReturnType<typeof restoring>> = {
  seen: restoring(STATE.seen, writeSeen),
  flag: restoring(STATE.flag, writeFlag),
  /** Of a pin that was refused, the user has heard. */
  async pin(changes) {
    const changed = changes.filter(([before, now]) => before.isPinned !== now.isPinned)
    return changed.length > 0 && restorePins(changed)
  },
}

/** For a note that was written in place of this one. */
export function rememberNote({ pid: mailPid, note }: Pick<MailSummary, 'pid' | 'note'>): void {
  const takeBack = async () => {
    const { success } = await window.emailAPI.setMailNote({ mailPid, note })
    if (!success) throw new Error('The note could not be written back')
  }
  addQuietUndoStep(takeBack, t('messageContextMenu.note'))
}

/** `before` are all mails of the conversations, since their tags go to those in other folders too. */
export function rememberTags(tagIds: readonly number[], before: readonly TagsOfMail[]): void {
  if (before.length === 0) return
  const takeBack = async () => {
    const now = new Map(await window.mailtagAPI.getTagsOfConversations(before.map(([pid]) => pid)))
    const lostIds: number[] = []
    for (const id of tagIds) {
      const pidsThat = (had: boolean) =>
        before
          .filter(([pid, ids]) => ids.includes(id) === had && now.get(pid)?.includes(id) === !had)
          .map(([pid]) => pid)
      const [add, remove] = [pidsThat(true), pidsThat(false)]
      const areNamed = tagsWholeConversations() && add.length + remove.length > 1
      if (add.length + remove.length === 0) continue
      if (!(await window.mailtagAPI.applyTagsToMails(id, add, remove, { areNamed }))) lostIds.push(id)
    }
    if (lostIds.length > 0) throw new Error(`Tags that are gone or were refused: ${lostIds.join()}`)
  }
  addQuietUndoStep(takeBack, t('messageContextMenu.tags').replace('…', ''))
}
