/*
 * Gathers the mail being written into a payload and hands it to a `DraftSaver`, which gets its
 * ways to create, update and flush a draft as functions. What the saver reports ends up in
 * `saveState`. The text is produced in two ways: `mailBody` for the mail that leaves, and
 * `draftText` for the draft, which may still carry a mark for files that have yet to come.
 */
import { reactive } from 'vue'
import type { DraftSavePayload } from '#main/compose/channels.ts'
import { composeSettings } from '#main/compose/settings.ts'
import type { SenderIdentity } from '#main/foundation/addresses/senderIdentity.ts'
import { useSetting } from '#pages/composables/useSetting.ts'
import { comingPictures } from '#pages/editor/editorCommands.ts'
import { comingQuotes } from '#pages/editor/longQuotes.ts'
import { handOverPictures } from '#pages/editor/pictures.ts'
import { writeLooksOut } from '#pages/editor/writtenOut.ts'
import { lackingFilesOf, wrappedText } from './bodyParts.ts'
import { editor, mail, origin, peopleJson, plainCopy } from './composition.ts'
import { protection } from './crypto/protection.ts'
import { DraftSaver, type SaveState } from './DraftSaver.ts'
import { adoptStoredFiles, comingFiles, comingFilesOf, usedPaths } from './files.ts'
import { identityOf, offeredSenders } from './senders.ts'

export const saveState = reactive<SaveState>({ savedAt: null, hasFailed: false, isOnDevice: false })

export const savesByItself = (): boolean => useSetting(composeSettings.autoSaveDrafts).value

export const draft = new DraftSaver({
  payload: draftPayload,
  // Gives one wait at a time: files are asked about only when neither quotes nor pictures are
  // outstanding.
  restComes: () => comingQuotes() ?? comingPictures() ?? comingFiles(),
  savesByItself,
  create: payload => window.emailAPI.saveDraftMail(payload),
  update: payload => window.emailAPI.updateDraftMail(payload),
  flush: pid => window.emailAPI.flushDraftUpload(pid),
  handOver: snapshot => window.windowAPI.setSessionEndSnapshot(snapshot),
  adopt: adoptStoredFiles,
  // Written into the same reactive object, so that whoever holds `saveState` sees the change.
  report: state => Object.assign(saveState, state),
})

/** As it leaves. */
export function mailBody(): string {
  const { squire, html, font } = editor.value!
  // Has to run before `html()`, which reads what this has changed in the editor.
  squire.modifyDocument(() => writeLooksOut(squire.getRoot()))
  return wrappedText(html(), font)
}

function draftText(): string {
  const text = wrappedText(editor.value!.namedHtml(), editor.value!.font)
  // Gets the very text that is about to be saved, before the mark for lacking files is put in.
  handOverPictures(text)
  return lackingFilesOf(text, comingFilesOf)
}

/** The sender may be removed in the settings while the user writes. The text is saved all the same. */
let lastSender: SenderIdentity | undefined

function draftPayload(): DraftSavePayload | null {
  // The sender chosen now comes first, then the last one that worked, then the first on offer.
  // With none of them there is no account to save under, and the payload is null.
  const identity = identityOf(mail.from) ?? lastSender ?? offeredSenders()[0]
  if (!identity) return null
  lastSender = identity
  const { subject, requestsReceipt } = mail
  // Vue's reactive proxies cannot be cloned, which values sent to another process have to be.
  const { files, crypto } = plainCopy({ files: mail.files, crypto: mail.crypto })
  return {
    mail_account_id: identity.mailAccountId,
    from: { name: identity.fromName, address: identity.fromAddress },
    people: peopleJson.value,
    subject,
    mail_body: draftText(),
    in_reply_to: origin.value.inReplyTo ?? null,
    forwarded_of: origin.value.forwardedOf ?? null,
    original_account_id: origin.value.originalAccountId ?? null,
    requests_receipt: requestsReceipt,
    attachments: files.map(({ resized: _, ...file }) => file),
    used_files: [...usedPaths],
    draft_protection: protection.value.encrypt ? protection.value.method : null,
    draft_crypto_choice: crypto,
  }
}
