import { nextTick } from 'vue'

/**
 * After a form was refused: the next key goes to where something can be corrected. A fault that concerns no field
 * leaves it to the one that had the focus before the form was busy.
 */
export async function focusFault(before?: Element | null): Promise<void> {
  await nextTick()
  const faulty = document.querySelector<HTMLElement>('[aria-invalid]')
  if (faulty) faulty.focus()
  else if (before instanceof HTMLElement) before.focus()
}
