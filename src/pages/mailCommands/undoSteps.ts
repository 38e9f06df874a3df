import { computed, shallowRef } from 'vue'
import { useToast } from '#pages/composables/useToast.ts'
import { t } from '#pages/i18n.ts'
import { returningPids } from './leavingMails.ts'

const NOTICE_MS = 8000
const MAX_STEPS = 100
/** After this, an undo says that it is at work. */
const SLOW_MS = 500
/** To bring more mails back takes its time on any server. */
const FEW_MAILS = 100

interface UndoStep {
  noticeId?: number
  /** What the undo says that it took back; nothing when the step's owner tells of that. */
  message?: string
  takeBack: TakeBack
  /** By this, the window in which it was done asks for its undo. */
  handedOverAs?: string
}

/** False: not all of it came back, and the user has heard so. A text says how things are now. */
type TakeBack = () => Promise<unknown>

/** What the app has told the user it did, the latest last. */
const steps = shallowRef<readonly UndoStep[]>([])
/** One step at a time: the next may concern the same mails. */
let running: Promise<unknown> = Promise.resolve()
/** The notice of the last undo. */
let undoneId = 0
/** Tells of an undo that takes long. */
let undoingId: number | undefined

/** Commands that still read which mails they concern, and then offer a step. */
const coming = shallowRef<readonly Promise<unknown>[]>([])

const handedOver = new BroadcastChannel('handed-over-undo')
/** Asked for before the step itself has come: the two take different ways. */
const askedEarly = new Set<string>()
handedOver.addEventListener('message', ({ data }) => {
  const step = steps.value.find(step => step.handedOverAs === data)
  if (step) void undo(step)
  else askedEarly.add(data)
})

/** For what the main window takes back, as this one may close before. Returns the name to hand over with it. */
export function addHandedOverStep(): string {
  const name = crypto.randomUUID()
  addQuietUndoStep(async () => handedOver.postMessage(name))
  return name
}

/** Settled once it is known what the undo that was asked for brings back: until then, the next key can't mean that. */
export let undoBegun: Promise<unknown> = Promise.resolve()

export const canUndo = computed(() => steps.value.length > 0 || coming.value.length > 0)

/**
 * Pressed right behind a command, it means that one and not the step before. Pressed again while many mails that it
 * brings back are not in sight, it is impatience; with few it means the step before, whose turn comes next.
 */
export async function undoLatest(): Promise<void> {
  if (undoingId !== undefined && returningPids.value.size > FEW_MAILS) return
  const begun = Promise.withResolvers<void>()
  undoBegun = begun.promise
  // A command that has read its mails may go on to something else that is waited for.
  while (coming.value.length > 0) await Promise.allSettled(coming.value)
  const undone = undo(steps.value.at(-1))
  // By then the list has heard of it.
  setTimeout(begun.resolve)
  await undone
}

/** For a command that offers its step as soon as the reading has ended. */
export function awaitStep<T>(reading: Promise<T>): Promise<T> {
  coming.value = [...coming.value, reading]
  const end = () => {
    coming.value = coming.value.filter(one => one !== reading)
  }
  reading.then(end, end)
  return reading
}

/**
 * After something that has no way back, an undo would take back what the user no longer thinks of. Where nothing came of
 * it after all, the returned function brings the steps back.
 */
export function forgetUndoSteps(): () => void {
  const forgotten = steps.value
  const latest = forgotten.at(-1)
  if (latest?.noticeId !== undefined) useToast().remove(latest.noticeId)
  steps.value = []
  return () => {
    steps.value = [...forgotten, ...steps.value]
  }
}

/**
 * Tells the user what was done, with its undo, and in a second line to what.
 * The step can be reworded, or dropped when nothing came of it.
 */
export function addUndoStep(message: string, takeBack: TakeBack, toWhat?: string, handedOverAs?: string) {
  const toast = useToast()
  const latest = steps.value.at(-1)
  if (latest?.noticeId !== undefined) toast.remove(latest.noticeId)
  const action = { label: t('mailCommands.undo'), callback: () => void undo(step) }
  const texts = (done: string) => (toWhat ? { title: done, message: toWhat } : { message: done })
  const noticeId = toast.add({ type: 'success', ...texts(message), timeoutMs: NOTICE_MS, action })
  const step: UndoStep = { noticeId, message, takeBack, handedOverAs }
  steps.value = [...steps.value, step].slice(-MAX_STEPS)
  if (handedOverAs && askedEarly.delete(handedOverAs)) void undo(step)
  return {
    reword(changed: string): void {
      step.message = changed
      toast.update(noticeId, texts(changed))
    },
    hideNotice: () => toast.remove(noticeId),
    drop: () => drop(step),
  }
}

/** For what needs no notice. Returns what ends the step when it can no longer be taken back. */
export function addQuietUndoStep(takeBack: TakeBack, message?: string): () => void {
  const step: UndoStep = { takeBack, message }
  steps.value = [...steps.value, step].slice(-MAX_STEPS)
  return () => drop(step)
}

function drop(step: UndoStep): void {
  if (step.noticeId !== undefined) useToast().remove(step.noticeId)
  steps.value = steps.value.filter(one => one !== step)
}

async function undo(step: UndoStep | undefined): Promise<void> {
  if (!step || !steps.value.includes(step)) return
  drop(step)
  const toast = useToast()
  const work = running.then(() => tellingWhenSlow(step.takeBack))
  running = work.catch(() => {})
  try {
    const outcome = await work
    if (step.message === undefined || outcome === false) return
    const message = typeof outcome === 'string' ? outcome : t('mailCommands.undone', { what: step.message })
    // A new notice each time: the next undo may have the same words, and is told of all the same.
    toast.remove(undoneId)
    undoneId = toast.add({ type: 'info', message })
  } catch (error) {
    console.error('A step could not be undone:', error)
    const { message: what } = step
    toast.error(what === undefined ? t('mailCommands.failed') : t('mailCommands.notUndone', { what }))
  }
}

async function tellingWhenSlow(takeBack: TakeBack): Promise<unknown> {
  const toast = useToast()
  const notice = { type: 'info', message: t('mailCommands.undoing'), timeoutMs: 0, hasNoClose: true } as const
  const timer = setTimeout(() => {
    undoingId = toast.add(notice)
  }, SLOW_MS)
  try {
    return await takeBack()
  } finally {
    clearTimeout(timer)
    if (undoingId !== undefined) toast.remove(undoingId)
    undoingId = undefined
  }
}
