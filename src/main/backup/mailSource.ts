/*
 * Answers the window's requests for a mail's raw source: saving it as an .eml file, returning it
 * as text and listing its headers. Printing the focused window is answered here too. Those that
 * need a mail get its bytes through sourceOf, which returns an expected failure as a value. Saving
 * and showing pass that failure on, while the header list turns it into an empty list.
 */
import { applyQuarantineFlag } from '#main/attachments/FileQuarantine.ts'
import { answerOrFailure, guarded } from '#main/foundation/failures.ts'
import { plainFileName, slugify } from '#main/foundation/fileNames.ts'
import { getSanitizedMessageId } from '#main/foundation/mails/messageIds.ts'
import { writeFileOntoStick } from '#main/foundation/moveFile.ts'
import { t } from '#main/i18n/mainI18n.ts'
import {
  fetchRawSourceBuffer,
  fetchRawSourceForPid,
  type RawSourceResult,
} from '#main/localCopy/mails/MailRawSourceDAO.ts'
import { parseHeadersBuffer } from '#main/mime/content/headerValues.ts'
import type { Handlers } from '#main/runtime/requests.ts'
import { textForPage } from '#platform/longAnswers.ts'
import { windows } from '#platform/windows.ts'
import type { BackupRequests, MailLocator } from './channels.ts'
import { askWhereToSave, CANCELED, refused } from './fileChoice.ts'

const MAX_NAME_LENGTH = 80

type SaveAsEml = BackupRequests['save-mail-as-eml']

export const mailSourceRequests = {
  'save-mail-as-eml': (_event, mail) => saveMailAsEml(mail),
  'get-raw-eml': (_event, mail) =>
    answerOrFailure('get-raw-eml top-level error:', async () => {
      const fetched = await sourceOf(mail)
      return fetched.success ? { success: true, content: textForPage(fetched.source) } : fetched
    }),
  'get-mail-headers': (_event, mail) =>
    guarded('get-mail-headers top-level error:', async () => {
      const fetched = await sourceOf(mail)
      return fetched.success
        ? parseHeadersBuffer(fetched.source).map(({ key, value }) => ({ name: key, value }))
        : []
    }, []),
  'print-current-window': () =>
    guarded(
      'print-current-window error:',
      async () => (await windows.focused()?.page.print()) ?? false,
      false,
    ),
} satisfies Handlers

/** The bytes as the server or Local Folders hold them, fetched again. */
async function sourceOf({ pid, uid, mail_account_id, mailbox_path }: MailLocator): Promise<RawSourceResult> {
  // A pid takes precedence over the other fields. Only the error for an unavailable local source
  // is replaced by a translated text; other failures go back unchanged.
  if (pid) {
    const fetched = await fetchRawSourceForPid(Number(pid))
    const isLost = !fetched.success && fetched.error === 'local-source-unavailable'
    return isLost ? refused(t('mainProcess.localMail.sourceUnavailable')) : fetched
  }
  // Without a pid all three are needed to find the mail; an empty path counts as missing.
  if (!uid || !mail_account_id || !mailbox_path) return refused('Missing required parameters')
  return fetchRawSourceBuffer(Number(uid), Number(mail_account_id), mailbox_path)
}

export function saveMailAsEml(mail: Parameters<SaveAsEml>[0]): Promise<ReturnType<SaveAsEml>> {
  return answerOrFailure('save-mail-as-eml top-level error:', async () => {
    // Fetched before the dialog opens, so nobody is asked for a place for a mail that cannot be
    // had.
    const fetched = await sourceOf(mail)
    if (!fetched.success) return fetched
    // A blank subject falls back to the message id. A slug of 200 characters is cut to 80 before
    // the extension is added, so the cut never costs the .eml.
    const name = mail.subject?.trim()
      ? slugify(mail.subject).slice(0, MAX_NAME_LENGTH)
      : getSanitizedMessageId(mail.message_id)
    const filePath = await askWhereToSave(`${plainFileName(name ?? '', 'message')}.eml`, {
      title: t('mainProcess.fileDialog.saveEmailAsEml'),
      filters: [{ name: 'Email', extensions: ['eml'] }],
    })
    if (!filePath) return CANCELED
    // The flag goes onto the written file, so the write has to be finished first.
    await writeFileOntoStick(filePath, fetched.source)
    await applyQuarantineFlag(filePath)
    return { success: true, filePath }
  })
}
