import { watch } from 'vue'
import type { ComposePayload } from '#main/compose/channels.ts'
import { composeSettings } from '#main/compose/settings.ts'
import { guarded } from '#main/foundation/failures.ts'
import { withTimeout } from '#main/foundation/withTimeout.ts'
import { useSetting } from '#pages/composables/useSetting.ts'
import { useToast } from '#pages/composables/useToast.ts'
import { comingQuotes } from '#pages/editor/longQuotes.ts'
import type { Editor } from '#pages/editor/RichEditor.vue'
import { t } from '#pages/i18n.ts'
import { putCaretBack } from './caretNote.ts'
import { editor, lacksText, mail, origin, peopleJson, phase, told } from './composition.ts'
import { withoutKeys } from './crypto/cryptoChoice.ts'
import { draft } from './draft.ts'
import { attach, attachFilesOfMail } from './files.ts'
import { type Prefill, prefillFor } from './prefill.ts'
import { identityOf, loadSenders, offeredSenders, senderLabel } from './senders.ts'
import {
  followUndo,
  loadSignatures,
  noteSignature,
  signatureOfText,
  swapDefaultSignature,
} from './signature.ts'

let followsRecipient = false
/** For a recipient who knows none of the user's addresses. */
let firstSender = ''
/** The sender's as the mail got it: by now, the settings may name another, or the account may be gone. */
let defaultSignatureId: number | null = null
const signatureOf = (sender: string) => identityOf(sender)?.signatureId ?? null
let senderLookUp: Promise<unknown> = Promise.resolve()
const LOOK_UP_MS = 3_000
/** For a mail that is about to leave: the sender may still change to the one that the recipient knows. */
export const senderSettled = (): Promise<unknown> => withTimeout(senderLookUp, LOOK_UP_MS, () => {})

/** Fills the window with what it was opened for, which it returns, and saves every change from then on. */
export async function openMail(editorReady: Promise<Editor>): Promise<ComposePayload> {
  const given = new Promise<ComposePayload>(resolve => window.windowAPI.onInitData(resolve))
  const payload = await given
  // Not before: a window that was prepared may have waited for days.
  await Promise.all([loadSenders(), loadSignatures()])
  const prefill = await prefillFor(payload)
  editor.value = await editorReady

  Object.assign(mail, prefill.fields)
  attach(prefill.files ?? [])
  origin.value = { ...prefill.origin, protection: payload.draftProtection }
  editor.value.start(prefill.html)
  if (payload.type === 'editoutbox') putCaretBack(payload.body, editor.value.squire)
  noteSignature()
  defaultSignatureId = signatureOfText() ?? signatureOf(mail.from)
  followUndo(defaultSignatureId)
  draft.pid = prefill.draftPid ?? null
  phase.value = 'writing'

  void comingQuotes()?.then(() => {
    // A draft that had waited for its quote. Other devices cannot fetch it.
    if (payload.type === 'editdraft' && !lacksText.value) draft.changed()
    draft.handOver()
  })
  watchChanges(prefill.filesOf)
  if (payload.type === 'new' || payload.type === 'mailto') {
    followsRecipient = useSetting(composeSettings.senderMode).value === 'by-recipient'
    firstSender = mail.from
    const follow = (address: string | undefined) => {
      senderLookUp = guarded('The sender could not be looked up:', () => takeSenderKnownTo(address))
    }
    watch(() => mail.to[0]?.address, follow, { immediate: true })
  }
  // The outbox or a notification has given the text up: until this save, the window has the only copy.
  if (payload.type === 'editoutbox' || 'prefillMessageText' in payload) {
    draft.changed()
    void draft.save()
  }
  if ('prefillReason' in payload && payload.prefillReason)
    useToast().add({ type: 'info', message: t(`compose.window.${payload.prefillReason}`), timeoutMs: 0 })
  return payload
}

/** What the mail has beside its text while nobody has touched it. */
let start = ''

/** The files of a forwarded mail come late, and so does the sender whom a recipient knows: they alone make no draft. */
function noteStart(): void {
  start = changeableState()
}

function watchChanges(filesOf: Prefill['filesOf']): void {
  noteStart()
  watch(changeableState, state => {
    if (state !== start || !draft.isUntouched) draft.changed()
  })
  if (filesOf) void attachFilesOfMail(filesOf.pid, filesOf.embeddedCids, noteStart)
}

/** Without the files' paths, which a save changes. */
function changeableState(): string {
  const { from, subject, files, requestsReceipt, crypto } = mail
  const named = files.map(({ clientId, filename, size }) => [clientId, filename, size])
  return peopleJson.value + JSON.stringify([from, subject, requestsReceipt, crypto, named])
}

export function chooseSender(selection: string): void {
  followsRecipient = false
  if (selection !== mail.from) changeSender(selection)
}

function changeSender(selection: string): void {
  const before = defaultSignatureId
  defaultSignatureId = signatureOf(selection)
  swapDefaultSignature(before, defaultSignatureId)
  // A key that was chosen for one address would tell the readers of the other whose it is.
  mail.crypto = withoutKeys(mail.crypto)
  mail.from = selection
}

async function takeSenderKnownTo(address: string | undefined): Promise<void> {
  if (!followsRecipient) return
  const known = address ? await window.emailAPI.senderForRecipient(address) : null
  const isStillWanted = followsRecipient && phase.value === 'writing' && mail.to[0]?.address === address
  const sender = offeredSenders().find(({ selection }) => selection === (known ?? firstSender))
  if (!sender || !isStillWanted || sender.selection === mail.from) return
  if (draft.isUntouched) {
    editor.value!.squire.modifyDocument(() => changeSender(sender.selection))
    noteStart()
  } else changeSender(sender.selection)
  told.value = `${t('common.from')} ${senderLabel(sender)}`
}
