import { reactive } from 'vue'
import { t } from '#pages/i18n.ts'

export interface Confirmation {
  /** With 'prompt' the dialog also asks for a text. */
  mode: 'confirm' | 'prompt'
  title: string | undefined
  message: string
  confirmLabel: string
  cancelLabel: string
  /** A third way out; without a label there is none. */
  secondaryLabel: string
  /** 'final': there is no undo. 'danger': something is lost for good. With both the focus starts on the safe button. */
  variant: 'default' | 'final' | 'danger'
  dismissOnBackdrop: boolean
  /** For one that comes upon a click, and would be answered by a second one as no user may want. */
  waitsForMouse: boolean
  inputType: 'text' | 'password'
  inputValue: string
  placeholder: string
}

type Choice = 'confirm' | 'secondary' | 'cancel'

const defaults = (): Confirmation => ({
  mode: 'confirm',
  title: undefined,
  message: '',
  confirmLabel: t('common.ok'),
  cancelLabel: t('common.cancel'),
  secondaryLabel: '',
  variant: 'default',
  dismissOnBackdrop: true,
  waitsForMouse: false,
  inputType: 'text',
  inputValue: '',
  placeholder: '',
})

const state = reactive({ open: false, ...defaults() })
let settle: ((choice: Choice) => void) | null = null

/** The page's one question at a time: a new one answers an open one with "cancel". */
export function useConfirm() {
  return { state, ask, confirm, prompt, answer }
}

function ask(question: Partial<Confirmation>): Promise<Choice> {
  settle?.('cancel')
  Object.assign(state, defaults(), question, { open: true })
  return new Promise(resolve => {
    settle = resolve
  })
}

async function confirm(question: Partial<Confirmation>): Promise<boolean> {
  return (await ask(question)) === 'confirm'
}

/** Whether to do what loses something for good or may harm. */
export function confirmDanger(
  title: string,
  message: string,
  confirmLabel = t('common.delete'),
): Promise<boolean> {
  return confirm({ title, message, confirmLabel, variant: 'danger' })
}

/** The text that the user entered, or null. */
async function prompt(question: Partial<Confirmation>): Promise<string | null> {
  const choice = await ask({ ...question, mode: 'prompt' })
  const entered = state.inputValue
  state.inputValue = ''
  return choice === 'confirm' ? entered : null
}

/** For the dialog view. */
function answer(choice: Choice): void {
  state.open = false
  settle?.(choice)
  settle = null
}
