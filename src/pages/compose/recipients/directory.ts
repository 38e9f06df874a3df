import { shallowRef } from 'vue'
import { buildRecipientIndex, type Suggest } from './recipientIndex.ts'

/** The main window lives for weeks, and its contacts change. */
const FRESH_MS = 5 * 60_000

/** Suggests nothing until the contacts are there. */
export const suggest = shallowRef<Suggest>(() => [])
let askedAt = Number.NEGATIVE_INFINITY

/** Never rejects: an address can always be typed in full. */
export async function loadDirectory(): Promise<void> {
  if (performance.now() - askedAt < FRESH_MS) return
  askedAt = performance.now()
  try {
    const contacts = JSON.parse(await window.contactAPI.getRecipientDirectory())
    suggest.value = await buildRecipientIndex(contacts, () => new Promise(resolve => setTimeout(resolve)))
  } catch (error) {
    console.warn('The contacts could not be loaded:', error)
  }
}
