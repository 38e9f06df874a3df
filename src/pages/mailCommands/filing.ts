/*
 * Carries the mails of a command into a folder: one given by its role, one passed in, or one the
 * user picks in a dialog. The asking functions hand the picked folder on, and `moveTargetTo`
 * settles which kind of move it becomes. There a whole view goes to a job, unless everything lies
 * in Local Folders; then its rows are loaded and moved like selected ones. Copies skip these
 * choices.
 */
import type { FolderRecord } from '#main/accounts/channels.ts'
import { showDialog } from '#pages/composables/useDialog.ts'
import FolderNameDialog from '#pages/folders/FolderNameDialog.vue'
import FolderPicker from '#pages/folders/FolderPicker.vue'
import { folderRole } from '#pages/folders/folderTree.ts'
import { t } from '#pages/i18n.ts'
import {
  agreedTarget,
  canMoveTo,
  copyToFolder,
  isLocal,
  type MoveRole,
  moveToFolder,
  moveToInbox,
  moveToRole,
} from './moveMails.ts'
import type { CommandTarget } from './target.ts'
import { runOnWholeView } from './wholeViewJob.ts'

export function file(target: CommandTarget, role: MoveRole): Promise<void> {
  return target.wholeView ? runOnWholeView(target.wholeView, role) : moveToRole(target, role)
}

export async function moveTargetTo(selected: CommandTarget, folder: FolderRecord): Promise<void> {
  const { wholeView } = selected
  // Within Local Folders, it needs no server and can be undone.
  const isAllHere = [folder, ...selected.leads].every(({ mail_account_id: id }) => isLocal(id))
  if (wholeView && !isAllHere) return runOnWholeView(wholeView, 'move', folder)
  const target = await agreedTarget(wholeView ? await wholeView.loadRows() : selected)
  // Into the account's own trash, a move is the deletion that the key would be; so with junk and the archive.
  const role = folderRole(folder)
  // One mail of another account is enough to make this a plain move: with two mails of account 1
  // and one of account 2, the trash of account 1 is a folder like others.
  const isOwn = target.mails.every(mail => mail.mail_account_id === folder.mail_account_id)
  if (isOwn && role === 'inbox') return moveToInbox(target)
  const isFiling = isOwn && (role === 'archive' || role === 'junk' || role === 'trash')
  return isFiling ? moveToRole(target, role) : moveToFolder(target, folder)
}

export async function askAndMove(target: CommandTarget): Promise<void> {
  const folder = await chooseFolder(target, 'move')
  if (folder) await moveTargetTo(target, folder)
}

export async function askAndCopy(target: CommandTarget): Promise<void> {
  const folder = await chooseFolder(target, 'copy')
  if (folder) await copyToFolder(target, folder)
}

async function chooseFolder(target: CommandTarget, use: 'move' | 'copy'): Promise<FolderRecord | undefined> {
  const accountId = target.leads[0]?.mail_account_id
  const choice = await showDialog<FolderRecord | string>(FolderPicker, {
    title: t(`mailCommands.${use}Title`),
    verb: t(`mailCommands.${use}Verb`),
    firstAccountId: accountId,
    isOffered: (folder: FolderRecord) => canMoveTo(target, folder),
  })
  // A string is no folder yet. It becomes the proposal in a second dialog, and the folder from
  // there is the answer; without one, the callers do nothing.
  return typeof choice === 'string'
    ? showDialog<FolderRecord>(FolderNameDialog, { accountId, proposal: choice })
    : choice
}
