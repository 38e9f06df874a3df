import { reactive } from 'vue'
import { takeEarlyNotices } from '#pages/boot/earlyNotices.ts'

interface ToastAction {
  label: string
  callback: () => void
  /** The toast stays after the click. */
  keepOpen?: boolean
}

export interface NewToast {
  type: 'success' | 'error' | 'info' | 'warning'
  title?: string
  message: string
  /** 0 keeps the toast until it is closed. */
  timeoutMs?: number
  /** While a toast with this key is visible, another one with it is not added. */
  key?: string
  /** It becomes the first line of the visible toast with the same key. */
  isLine?: boolean
  /** It takes the place of the visible toast with the same key. */
  replaces?: boolean
  action?: ToastAction
  /** It goes by itself; a cross would read as if it stopped what the toast tells of. */
  hasNoClose?: boolean
  /** For what the window shows at another place, which a screen reader does not tell of. */
  isOnlySpoken?: boolean
  /** Not read out. After an update, this is so when only numbers have changed, which would tell of seconds that are long over. */
  isCounting?: boolean
}

interface Toast extends NewToast {
  id: number
  timeoutMs: number
}

const DEFAULT_TIMEOUT_MS = 5_000

const toasts = reactive<Toast[]>([])
const timers = new Map<number, ReturnType<typeof setTimeout>>()
let nextId = 1
let areHeld = false

/** Short notices in the corner of the window, oldest first. */
export function useToast() {
  return { toasts, add, update, remove, runAction, success, error, info, warning, clear }
}

function add(toast: NewToast): number {
  const same = toasts.find(one => isSame(one, toast))
  if (same && toast.isLine && !same.message.split('\n').includes(toast.message))
    same.message = `${toast.message}\n${same.message}`
  if (same && toast.replaces) {
    update(same.id, { message: toast.message })
    armTimer(same)
  }
  if (same) return same.id
  const added: Toast = { ...toast, id: nextId++, timeoutMs: toast.timeoutMs ?? DEFAULT_TIMEOUT_MS }
  toasts.push(added)
  armTimer(added)
  return added.id
}

/** What fails again and again behind the lock screen must not fill the window at the unlock. */
function isSame(one: Toast, { key, title, message }: NewToast): boolean {
  return key ? one.key === key : areHeld && one.title === title && one.message === message
}

/** False when the toast is gone. Another time-out counts from now. */
function update(id: number, patch: Partial<NewToast>): boolean {
  const toast = find(id)
  if (!toast) return false
  const restarts = patch.timeoutMs !== undefined && patch.timeoutMs !== toast.timeoutMs
  const { message = toast.message } = patch
  if (message !== toast.message) toast.isCounting = wordsOf(message) === wordsOf(toast.message)
  Object.assign(toast, patch)
  if (restarts) armTimer(toast)
  return true
}

function remove(id: number): void {
  stopTimer(id)
  const at = toasts.findIndex(toast => toast.id === id)
  if (at >= 0) toasts.splice(at, 1)
}

function runAction(id: number): void {
  // The callback may take the action away by patching the toast.
  const action = find(id)?.action
  if (!action) return
  action.callback()
  if (!action.keepOpen) remove(id)
}

function success(message: string, title?: string): number {
  return add({ type: 'success', message, title })
}

function info(message: string, title?: string): number {
  return add({ type: 'info', message, title })
}

function error(message: string, title?: string): number {
  return add({ type: 'error', message, title, timeoutMs: 6_000 })
}

function warning(message: string, title?: string): number {
  return add({ type: 'warning', message, title, timeoutMs: 8_000 })
}

function clear(): void {
  for (const id of timers.keys()) stopTimer(id)
  toasts.length = 0
}

/** Behind the lock screen nobody reads them: their time begins anew at the unlock. */
export function holdToasts(isLocked: boolean): void {
  areHeld = isLocked
  toasts.forEach(armTimer)
}

/** For a window without a lock screen, which the lock minimizes. */
export function holdToastsWhileHidden(): void {
  document.addEventListener('visibilitychange', () => holdToasts(document.hidden))
}

const wordsOf = (message: string) => message.replaceAll(/[\p{Nd}\s.,]+/gu, '')

function find(id: number): Toast | undefined {
  return toasts.find(toast => toast.id === id)
}

function armTimer({ id, timeoutMs }: Toast): void {
  stopTimer(id)
  if (timeoutMs > 0 && !areHeld) timers.set(id, setTimeout(remove, timeoutMs, id))
}

function stopTimer(id: number): void {
  clearTimeout(timers.get(id))
  timers.delete(id)
}

/** Shows what the main process has to say; call it once. */
export function showPushedToasts(): void {
  takeEarlyNotices().forEach(add)
  window.channelAPI.on('show-toast', toast => void add(toast))
}
