import { nextTick, watch } from 'vue'
import { confirmDanger, useConfirm } from '#pages/composables/useConfirm.ts'
import { t } from '#pages/i18n.ts'
import { editor, mail, origin, phase } from './composition.ts'
import { draft, savesByItself } from './draft.ts'
import { releaseTemporaryFiles } from './files.ts'
import { senderSettled } from './opening.ts'
import { identityOf } from './senders.ts'

/** Less than the quit gives a window for saving. */
const HAND_OVER_MS = 1_500

/** Tells the windows that show them which mail was answered, and which draft was sent or discarded. */
export const answered = new BroadcastChannel('answered')

let isSavedForQuit = false

/** No way of closing the window loses the mail. `commitFields` takes in what is typed but not yet a recipient. */
export function guardClosing(commitFields: () => void): void {
  const settled = () => {
    commitFields()
    return nextTick()
  }
  window.addEventListener('beforeunload', event => {
    const holdsMail = phase.value === 'writing' || phase.value === 'sending'
    if (!holdsMail || (isSavedForQuit && !draft.isChanged)) return
    event.preventDefault()
    // A page cannot close itself from within this event.
    if (phase.value === 'writing') setTimeout(askToClose)
  })
  async function askToClose(): Promise<void> {
    const wasInText = document.activeElement instanceof HTMLIFrameElement
    await settled()
    await saveAndClose()
    // The browser gives the focus back to no frame, and the next key would press Send.
    if (wasInText && phase.value === 'writing') editor.value?.focus()
  }
  window.windowAPI.onSaveForQuit(async mayStay => {
    await settled()
    if (mayStay) return draft.save()
    const saving = draft.saveForGood()
    await senderSettled()
    // The quit sends what is in the outbox. A mail on its way there would stay behind as a draft.
    if (phase.value === 'sending') await sendingEnded()
    if (phase.value === 'sending' && draft.pid !== null) await window.emailAPI.noteUnsentAtQuit(draft.pid)
    isSavedForQuit = await saving
    // A locked app refuses it, and the mail is saved all the same.
    if (phase.value === 'writing') await tellWhereItLies().catch(() => {})
    return isSavedForQuit
  })
  window.windowAPI.onSessionEndSnapshotNow(() => settled().then(() => draft.handOver()))
}

function sendingEnded(): Promise<void> {
  return new Promise(resolve => {
    watch(phase, () => resolve(), { once: true, flush: 'sync' })
    setTimeout(resolve, HAND_OVER_MS)
  })
}

async function saveAndClose(): Promise<void> {
  // Who has pressed Send right before means the mail to leave. A draft keeps the sender whom its recipient knows.
  await senderSettled()
  if (phase.value !== 'writing') return
  if (draft.isChanged && !savesByItself()) {
    const choice = await useConfirm().ask({
      title: t('compose.window.saveQuestion'),
      message: t('compose.window.saveText'),
      confirmLabel: t('common.save'),
      secondaryLabel: t('compose.window.dontSave'),
    })
    if (choice === 'cancel') return
    if (choice === 'secondary') return closeOnDraft()
  }
  const mayClose =
    (await draft.saveForGood()) ||
    (await confirmDanger(
      t('compose.window.closeUnsavedQuestion'),
      t('compose.window.closeUnsavedText'),
      t('common.close'),
    ))
  if (mayClose && phase.value === 'writing') await closeOnDraft()
}

async function closeOnDraft(): Promise<void> {
  await tellWhereItLies()
  await closeWindow()
}

/** Who has only looked at a mail that was waiting may think that it waits again. */
async function tellWhereItLies(): Promise<void> {
  const { pid: draftPid, isUntouched } = draft
  const { wasWaiting } = origin.value
  if (draftPid !== null && (wasWaiting || !isUntouched))
    await window.windowAPI.offerUndoInMain({
      draftPid,
      mailAccountId: identityOf(mail.from)?.mailAccountId,
      subject: mail.subject || t('outboxPanel.noSubject'),
      message: t(wasWaiting ? 'outboxPanel.mails.deleteKeepsDraft' : 'compose.window.keptInDrafts'),
    })
}

export async function discardMail(): Promise<void> {
  const isWanted =
    (draft.pid === null && !draft.isChanged) ||
    (await confirmDanger(
      t('compose.window.discardQuestion'),
      t('compose.window.discardText'),
      t('compose.window.discard'),
    ))
  if (!isWanted) return
  answered.postMessage(draft.pid)
  await closeWindow({ deletesDraft: true })
}

/** Saves nothing more. */
export async function closeWindow({ deletesDraft = false } = {}): Promise<void> {
  phase.value = 'done'
  try {
    const pid = await draft.stop()
    window.windowAPI.clearSessionEndSnapshot()
    if (deletesDraft && pid !== null) await window.emailAPI.discardDraftMail(pid)
    releaseTemporaryFiles()
  } finally {
    window.close()
  }
}
