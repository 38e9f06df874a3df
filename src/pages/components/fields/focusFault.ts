import { nextTick } from 'vue'

/** After a form was refused: the next key goes to where something can be corrected. */
export async function focusFault(): Promise<void> {
  await nextTick()
  document.querySelector<HTMLElement>('[aria-invalid]')?.focus()
}
