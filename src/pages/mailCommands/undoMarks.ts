import type { MailMark } from '#main/desktop/channels.ts'
import type { FlagColor } from '#main/foundation/flags/flagColors.ts'
import type { Mail } from '#main/foundation/records/Mail.ts'
import type { TagsOfMail } from '#main/tags/channels.ts'
import { t } from '#pages/i18n.ts'
import type { MailSummary } from '#pages/mailCommands/MailSummary.ts'
import { tagsWholeConversations } from '#pages/tags/tagActions.ts'
import { writeFlag, writeSeen } from './markMails.ts'
import { readAgain } from './readAgain.ts'
import { addQuietUndoStep } from './undoSteps.ts'

/** For a command that is about to mark these mails. The list shows what it does, so only the undo tells of it. */
export function rememberMarks(mark: MailMark, label: string, before: readonly MailSummary[]): void {
  if (before.length === 0) return
  addQuietUndoStep(
    async () => {
      const now = await readAgain(before)
      await RESTORE[mark](before.flatMap(mail => (now.has(mail.pid) ? [[mail, now.get(mail.pid)!]] : [])))
    },
    label.replace('…', ''),
  )
}

type Change = [before: MailSummary, now: Mail]

const colorOf = (mail: MailSummary) =>
  mail.isFlagged ? ((mail.flag_color as FlagColor | null) ?? 'red') : null

const RESTORE: Record<MailMark, (changes: Change[]) => Promise<unknown>> = {
  async seen(changes) {
    for (const [isSeen, group] of Map.groupBy(changes, ([before]) => before.isSeen))
      await writeSeen(
        group.map(([, now]) => now),
        isSeen,
      )
  },
  async flag(changes) {
    for (const [color, group] of Map.groupBy(changes, ([before]) => colorOf(before)))
      await writeFlag(
        group.map(([, now]) => now),
        color,
      )
  },
  async pin(changes) {
    for (const [isPinned, group] of Map.groupBy(changes, ([before]) => before.isPinned))
      await window.emailAPI.bulkSetPin(
        group.map(([, now]) => now.pid),
        isPinned,
      )
  },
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
