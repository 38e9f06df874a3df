import { sendingSettings } from '#main/sending/settings.ts'
import { SLOW_MS } from '#pages/betweenWindows/secondClicks.ts'
import { attempt } from '#pages/composables/attempt.ts'
import { useEvent } from '#pages/composables/useEvent.ts'
import { useSetting } from '#pages/composables/useSetting.ts'
import { useToast } from '#pages/composables/useToast.ts'
import { t } from '#pages/i18n.ts'
import { addQuietUndoStep } from '#pages/mailCommands/undoSteps.ts'

interface Notice {
  toastId: number
  timer: ReturnType<typeof setTimeout>
  endStep?: () => void
}

const notices = new Map<string, Notice>()

/** Counts down every mail that can still be taken back, also one from before a restart; for the main window. */
export function showUndoSendNotices(): void {
  useEvent('delayed-send-started', ({ id, delaySeconds }) => show(id, delaySeconds * 1_000, () => undo(id)))
  useEvent('delayed-send-cancelled', ({ id }) => withdraw(id))
  useEvent('delayed-send-completed', ({ id }) => withdraw(id))
  void attempt(async () => {
    for (const { id, delayUntil, undoable } of await window.smtpAPI.listDelayedSends())
      if (!notices.has(id)) show(id, delayUntil - Date.now(), undoable ? () => undo(id) : undefined)
  })
}

/** For a window with a mail: who has answered it there comes back to it, and looks for the way back where he is. */
export function showUndoSendInFront(): void {
  /** When they leave. */
  const coming = new Map<string, number>()
  const showComing = () => {
    if (!document.hasFocus()) return
    for (const [id, end] of coming) {
      const leftMs = end - performance.now()
      if (leftMs > 0) show(id, leftMs, () => undo(id))
    }
    coming.clear()
  }
  const forget = ({ id }: { id: string }) => {
    coming.delete(id)
    withdraw(id)
  }
  useEvent('delayed-send-started', ({ id, delaySeconds }) => {
    coming.set(id, performance.now() + delaySeconds * 1_000)
    showComing()
  })
  useEvent('delayed-send-cancelled', forget)
  useEvent('delayed-send-completed', forget)
  window.addEventListener('focus', showComing)
}

/** The same for what leaves without the outbox: false when the user has taken it back. */
export function isStillMeant(title: string): Promise<boolean> {
  const delayMs = useSetting(sendingSettings.undoSendDelay).value * 1_000
  if (delayMs <= 0) return Promise.resolve(true)
  return new Promise(resolve => {
    const id = crypto.randomUUID()
    const takeBack = async () => {
      withdraw(id)
      resolve(false)
    }
    show(id, delayMs, takeBack, title)
    setTimeout(resolve, delayMs, true)
    // Whoever closes the window has not taken it back.
    window.addEventListener('pagehide', () => resolve(true), { once: true })
  })
}

function show(id: string, delayMs: number, takeBack?: () => Promise<unknown>, title?: string): void {
  withdraw(id)
  const { add, update } = useToast()
  const action = takeBack && { label: t('compose.undo.action'), callback: () => void attempt(takeBack) }
  const toastId = add({ type: 'info', title, message: '', action, timeoutMs: 0, hasNoClose: true })
  const endStep = takeBack && addQuietUndoStep(takeBack)
  // Not by the wall clock: the mail leaves after this time, however that is set.
  const end = performance.now() + delayMs
  let ticks = 0
  const tick = () => {
    // Read out at the second one: a screen reader drops what comes before it knows that the writing window has gone.
    const isCounting = ++ticks !== 2
    const leftMs = end - performance.now()
    notices.set(id, { toastId, timer: setTimeout(tick, leftMs % 1_000 || 1_000), endStep })
    const message = t('compose.undo.countdown', { seconds: Math.ceil(leftMs / 1_000) })
    if (leftMs <= 0 || !update(toastId, { message, isCounting })) withdraw(id)
  }
  tick()
}

function withdraw(id: string): void {
  const notice = notices.get(id)
  if (!notice) return
  notices.delete(id)
  clearTimeout(notice.timer)
  notice.endStep?.()
  useToast().remove(notice.toastId)
}

async function undo(id: string): Promise<void> {
  if (!(await window.smtpAPI.cancelDelayedSend(id)).ok)
    return void useToast().warning(t('compose.undo.tooLate'))
  // The second click of a double click brings this window back to the front, over the letter.
  const signal = AbortSignal.timeout(SLOW_MS)
  window.addEventListener('focus', () => window.windowAPI.raiseWindow('writing'), { signal })
}
