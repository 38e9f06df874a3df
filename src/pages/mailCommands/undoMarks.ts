import type { MailMark } from '#main/desktop/channels.ts'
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

/** For a command that is about to mark these mails. The list shows what it does, so only the undo tells of it. */
export function rememberMarks(mark: MailMark, label: string, before: readonly MailSummary[]): void {
  if (before.length === 0) return
  addQuietUndoStep(
    async () => {
      const now = await readAgain(before)
      return RESTORE[mark](before.flatMap(mail => (now.has(mail.pid) ? [[mail, now.get(mail.pid)!]] : [])))
    },
    label.replace('…', ''),
  )
}

type Change = [before: MailSummary, now: Mail]

const colorOf = (mail: MailSummary) =>
  mail.isFlagged ? ((mail.flag_color as FlagColor | null) ?? 'red') : null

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

const restorePins = restoring(
  mail => mail.isPinned,
  (mails, isPinned) => window.emailAPI.bulkSetPin(columnsOf(mails).pids, isPinned),
)

const RESTORE: Record<MailMark, ReturnType<typeof restoring>> = {
  seen: restoring(mail => mail.isSeen, writeSeen),
  flag: restoring(colorOf, writeFlag),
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
