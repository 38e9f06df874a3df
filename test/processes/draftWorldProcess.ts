import { mkdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { mock } from 'node:test'
import { createOrUpdate } from '#main/accounts/saveCredentials.ts'
import { activeMoves } from '#main/actions/move/activeMoves.ts'
import { closeForExit } from '#main/app/exit/teardown.ts'
import { getDraftAttachmentsForPrefill } from '#main/attachments/rows/DraftAttachmentsDAO.ts'
import { readStoredFile } from '#main/attachments/stores/OutgoingStores.ts'
import type { DraftAttachment, DraftSavePayload } from '#main/compose/channels.ts'
import { deleteDraftEverywhere } from '#main/compose/drafts/deleteDraft.ts'
import { draftRowExists, liesInDrafts } from '#main/compose/drafts/draftRows.ts'
import { writeDraftUpdate, writeNewDraft } from '#main/compose/drafts/saveDraft.ts'
import { draftOwesServer } from '#main/compose/upload/DraftUploadDebt.ts'
import { removeLeftoversOfDiscardedDrafts } from '#main/compose/upload/discardedDrafts.ts'
import { runDraftRetryPass } from '#main/compose/upload/draftRetry.ts'
import { countDraftsOwedToServer, loadOwedDraftUploads } from '#main/compose/upload/owedDrafts.ts'
import { flushDraftUploadOnClose } from '#main/compose/upload/uploadGate.ts'
import { isUploadRunning, suspendDraftUploadsForExit } from '#main/compose/upload/uploadState.ts'
import { claimDraftWindow, trackComposeWindow } from '#main/compose/windows/DraftWindowRegistry.ts'
import { prepareDraftForEditing } from '#main/compose/windows/editDraftGate.ts'
import { syncWhenFree } from '#main/connections/AccountSyncSoon.ts'
import { BackoffManager } from '#main/connections/BackoffManager.ts'
import { networkMonitor } from '#main/connections/NetworkMonitor.ts'
import { startImapPool } from '#main/connections/useImapflow.ts'
import { db } from '#main/database/sqliteDatabase.ts'
import { parseRowJsonArray } from '#main/foundation/rowShaping.ts'
import { getStoredCredentialsForMailAccount } from '#main/localCopy/accounts/MailAccountCredentialsDAO.ts'
import { readPlaces } from '#main/localCopy/mails/mailPlaces.ts'
import { processQueue, resetInterruptedActions } from '#main/queue/run/processQueue.ts'
import { beginTeardown } from '#main/runtime/exitState.ts'
import {
  cancelDelayedSendTimer,
  flushDelayedSendsForShutdown,
  scheduleDelayedSend,
} from '#main/sending/outbox/delayedSends.ts'
import { resetInterruptedSends } from '#main/sending/outbox/interruptedSends.ts'
import {
  deleteOutboxRowKeepAttachments,
  getOutboxItemForEdit,
  getOutboxItems,
  holdReopenedOutboxItem,
  markOutboxRowEditing,
  releaseReopenedOutboxItem,
  resetOutboxItem,
} from '#main/sending/outbox/OutboxDAO.ts'
import { processOutboxWhenFree } from '#main/sending/outbox/processOutbox.ts'
import { undoTimers } from '#main/sending/outbox/undoTimers.ts'
import { sendMailOrQueue } from '#main/sending/sendMailOrQueue.ts'
import { processSentCopies } from '#main/sending/sentCopies/processSentCopies.ts'
import { resetInterruptedSentCopies } from '#main/sending/sentCopies/SentCopyDAO.ts'
import type { AppWindow } from '#platform/types.ts'
import { ask } from '#test/mailWorldActions.ts'
import { saveImapAccount, until } from '#test/syncedAccount.ts'
import { serve } from './commands.ts'
import { hurry } from './hurry.ts'
import { startOnProfile } from './startOnProfile.ts'

/** What the app does with drafts and outgoing mail, in a process of its own: one of the user's computers. */

interface DraftOnDevice {
  pid: number
  /** Its content needs encryption, for which there is no key: no server may get it. */
  isKept: number
  uid: number | null
  subject: string
  /** What the text says, which a draft of these tests has in common with its subject. */
  text: string
}

startOnProfile(process.argv[2]!)
startImapPool()
loadOwedDraftUploads()
resetInterruptedActions()
// A run that ends within takeBack, after a row was marked as being edited and before it was
// deleted, leaves that mark in the outbox. The option includes such rows.
resetInterruptedSends({ includeEditing: true })
resetInterruptedSentCopies()

hurry(100)

let isOnline = true
// The getter reads the variable at each access, so setOnline and catchUp take effect at once,
// without a new mock.
mock.getter(networkMonitor, 'isOnline', () => isOnline)

/**
 * Lists the drafts of all accounts by their local number. The join leaves out a mail whose folder
 * is missing or is not a drafts folder, so a draft that was moved to the trash no longer appears.
 */
const drafts = () =>
  db
    .prepare<[], DraftOnDevice>(
      `SELECT pid, uid, subject, trim(body_search_text) AS text, draft_protection IS NOT NULL AS isKept FROM mails JOIN mailboxes ON mailboxes.id = mailbox_id
       WHERE special_use = 'drafts' ORDER BY pid`,
    )
    .all()
    .map(draft => ({ ...draft, isOwed: draftOwesServer(draft.pid) }))
/**
 * The subject is also the body, so a test can tell from the text which save a draft's content came
 * from.
 */
const contentOf = (accountId: number, subject: string) => ({
  mail_account_id: accountId,
  subject,
  mail_body: `<p>${subject}</p>`,
  to: ['bob@example.org', 'carol@example.org'],
})

const filesOf = (pid: number): DraftAttachment[] =>
  getDraftAttachmentsForPrefill(pid).map(({ filepath, filename }) => ({ filePath: filepath, filename }))

/** A sync may remove the draft while its window opens, which then stays empty. */
const opens = async (pid: number) => (await prepareDraftForEditing(pid)) && draftRowExists(pid)

/**
 * The text is both the file's content and the name of its folder. Files of different drafts thus
 * share a name but differ in path and content, and the text has to be usable as part of a path.
 */
function newFile(text: string): DraftAttachment {
  const folder = join(process.argv[2]!, 'user files', text)
  mkdirSync(folder, { recursive: true })
  const filePath = join(folder, 'file.txt')
  writeFileSync(filePath, text)
  return { filePath, filename: 'file.txt' }
}

/** A compose window, which remembers its draft's files whatever becomes of the draft. */
class Window {
  /**
   * Windows left open by save or takeBack, keyed by the draft's pid. A save may end in a draft
   * with another pid, so the key has to be renewed after each one.
   */
  static readonly open = new Map<number, Window>()
  files: DraftAttachment[]
  #isOpen = true
  /**
   * Has just the members listed here, and the cast hides this from the compiler: a call to any
   * other would throw at run time. Both isDestroyed functions read the private flag, so close()
   * shows at once wherever the object is held.
   */
  readonly #window = {
    page: { send() {}, isDestroyed: () => !this.#isOpen },
    once() {},
    isDestroyed: () => !this.#isOpen,
  } as unknown as AppWindow

  constructor(pid: number | null, files: DraftAttachment[]) {
    this.files = files
    trackComposeWindow(this.#window)
    claimDraftWindow(pid, this.#window)
  }

  /** Returns the draft, or null when it could not be saved. */
  save(pid: number | null, content: DraftSavePayload): number | null {
    // The index serves as clientId, which leads an adopted file back to its entry: clientId "1"
    // with a new path changes the second file. The payload holds copies, so the window's own list
    // must be updated by hand, or its next save would name the old path.
    const attachments = this.files.map((file, index) => ({ ...file, clientId: String(index) }))
    const payload = { ...content, attachments }
    const updated = pid ? writeDraftUpdate({ ...payload, pid }, this.#window) : null
    // A draft that is gone is written anew, so the returned pid can differ from the one passed in.
    const saved = !updated || updated.gone ? writeNewDraft(payload, this.#window) : updated
    for (const { clientId, filePath } of saved.adopted) this.files[Number(clientId)]!.filePath = filePath
    return saved.ok ? saved.pid : null
  }

  close(): void {
    this.#isOpen = false
  }
}

const commands = {
  addAccount(imapPort: number, smtpPort: number, user: string): number {
    const id = saveImapAccount({ port: imapPort, user, password: 'secret' })
    // The stored credentials are spread first, so the outgoing settings below replace theirs and
    // the incoming ones stay as just saved.
    createOrUpdate({
      ...getStoredCredentialsForMailAccount(id),
      outgoing_server: '127.0.0.1',
      outgoing_port: smtpPort,
      outgoing_secure: false,
      outgoing_starttls: false,
      outgoing_username: user,
      outgoing_password: 'secret',
    })
    return id
  },
  drafts,
  /** What the files say that lie here. */
  async filesOf(pid: number) {
    // The inner call reaches the function declared above, not this method, whose name is not in
    // scope in its own body.
    const files = await Promise.all(filesOf(pid).map(({ filePath }) => readStoredFile(filePath)))
    return files.map(String)
  },
  /** Saves as a compose window does, which opens a draft first unless it has it open; returns the draft, or null when it does not open. */
  async save(
    accountId: number,
    pid: number | null,
    subject: string,
    isOpen: boolean,
    isUrgent: boolean,
    staysOpen: boolean,
    isProtected: boolean,
  ) {
    const known = pid && isOpen ? Window.open.get(pid) : undefined
    if (pid && !isOpen && !(await opens(pid))) return null
    // Without a pid the window starts with one fresh file, and with one it takes the files stored
    // for the draft. A window that is still open keeps its own list instead.
    const window = known ?? new Window(pid, pid ? filesOf(pid) : [newFile(subject)])
    const content = { ...contentOf(accountId, subject), forceAppend: isUrgent }
    const saved = window.save(pid, isProtected ? { ...content, draft_protection: 'pgp' } : content)
    // The old key goes first because the pid may change: if draft 7 is gone and is saved as 9, the
    // entry moves from 7 to 9. When the save fails, the window is closed even if it was to stay
    // open.
    if (pid) Window.open.delete(pid)
    if (saved && staysOpen) Window.open.set(saved, window)
    else window.close()
    return saved
  },
  discard: deleteDraftEverywhere,
  /** As any mail of a list. */
  file(pid: number, role: 'trash' | 'archive') {
    const { accountId, uid, path } = readPlaces([pid])[0] ?? { accountId: 0, uid: 0, path: '' }
    return ask(`move-messages-to-${role}-mailbox`, [pid], [uid], [''], accountId, [path])
  },
  async send(
    accountId: number,
    user: string,
    pid: number,
    subject: string,
    delaySeconds: number,
    isSavedFirst: boolean,
  ) {
    if (!(await opens(pid))) return { ok: false }
    const window = new Window(pid, filesOf(pid))
    if (isSavedFirst) window.save(pid, contentOf(accountId, subject))
    window.close()
    const { to, mail_body } = contentOf(accountId, subject)
    // Read after the save, which may have given the files new paths.
    const attachments = window.files.map(({ filePath, filename }) => ({ path: filePath, filename }))
    const mail = {
      mail_account_id: accountId,
      from: user,
      to,
      subject,
      mail_body,
      draftPid: pid,
      attachments,
    }
    return delaySeconds > 0 ? scheduleDelayedSend(mail, delaySeconds) : sendMailOrQueue(mail)
  },
  /** As a compose window does that opens on a waiting mail; returns its draft, or null when the mail is on its way. */
  takeBack(id: number) {
    // The timer is stopped before the row is read, so that it cannot start the send while the mail
    // is being taken back.
    cancelDelayedSendTimer(id)
    const row = getOutboxItemForEdit(id)
    if (!row || !markOutboxRowEditing(id)) return null
    holdReopenedOutboxItem(id)
    const files = parseRowJsonArray<{ path: string; filename: string }>(row.attachments_json)
    // A draft that no longer lies in a drafts folder is not reused; null makes the save below
    // write a new one.
    const known = liesInDrafts(row.draft_pid ?? 0) ? row.draft_pid : null
    const window = new Window(
      known,
      files.map(({ path, filename }) => ({ filePath: path, filename })),
    )
    // The files stay, because the window's save still needs them. Everything else needed from the
    // row was read before.
    deleteOutboxRowKeepAttachments(id)
    const pid = window.save(known, contentOf(row.mail_account_id, row.subject ?? ''))
    if (pid) Window.open.set(pid, window)
    releaseReopenedOutboxItem(id, true)
    return pid
  },
  setOnline(online: boolean) {
    isOnline = online
  },
  async sync(accountId: number) {
    BackoffManager.clearBackoff(accountId)
    return syncWhenFree([accountId], { forceFreshList: true }, { immediate: true })
  },
  /** All that the app does by and by when the network is there. */
  async catchUp(accountIds: number[]) {
    isOnline = true
    for (const accountId of accountIds) BackoffManager.clearBackoff(accountId)
    // For a moment after a move, no sync removes the rows that it has left behind.
    await until(() => activeMoves.size === 0)
    await removeLeftoversOfDiscardedDrafts()
    await processQueue()
    // The user may still take it back.
    await until(() => undoTimers.size === 0)
    // Clears the delay of every row, so that the outbox run below need not wait for a chosen time.
    db.prepare('UPDATE outbox SET delay_until = NULL').run()
    // The user looks, and sends it all the same.
    for (const { id, status, last_error } of getOutboxItems())
      if (status === 'failed' || last_error?.includes('another device')) resetOutboxItem(id)
    await processOutboxWhenFree()
    db.prepare('UPDATE pending_sent_copies SET next_attempt_at = 0').run()
    await processSentCopies()
    // Within a minute of the one before, an upload waits.
    for (const { pid } of drafts()) flushDraftUploadOnClose(pid)
    // The list is read afresh at each check, and an empty one ends the wait. The retry pass and
    // the syncs thus start after the uploads begun above have ended.
    await until(() => drafts().every(({ pid }) => !isUploadRunning(pid)))
    await runDraftRetryPass()
    for (const accountId of accountIds) await commands.sync(accountId)
  },
  waiting: () => ({
    queue: db.prepare('SELECT action_type, status, payload, last_error FROM pending_actions').all(),
    outbox: getOutboxItems().map(({ id, subject, status, last_error, named_json }) => ({
      ...{ id, status, last_error },
      subject: subject ?? '',
      hasPartlyLeft: named_json !== null,
    })),
    sentCopies: db.prepare('SELECT subject, status, last_error FROM pending_sent_copies').all(),
    owed: countDraftsOwedToServer(),
  }),
  // The process exits before the method returns, so no answer is sent, and askProcess resolves to
  // null on the exit.
  async quit() {
    beginTeardown()
    suspendDraftUploadsForExit()
    await flushDelayedSendsForShutdown()
    await closeForExit('on before-quit')
    process.exit()
  },
}

export type DraftCommands = typeof commands

// Comes last, so that no command runs before the start-up steps above. Commands can overlap, since
// serve does not wait for one to finish before it takes the next message.
serve(commands)
