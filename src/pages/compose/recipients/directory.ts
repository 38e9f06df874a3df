import { shallowRef } from 'vue'
import { buildRecipientIndex, type Suggest } from './recipientIndex.ts'

/** The main window lives for weeks, and its contacts change. */
const FRESH_MS = 5 * 60_000

/** Suggests nothing until the contacts are there. */
export const suggest = shallowRef<Suggest>(() => [])
let askedAt = Number.NEGATIVE_INFINITY

window.addEventListener('contact:list-refresh', () => {
  if (askedAt < 0) return
  askedAt = Number.NEGATIVE_INFINITY
  void loadDirectory()
})

/** Never rejects: an address can always be typed in full. */
export async function loadDirectory(): Promise<void> {
  if (performance.now() - askedAt < FRESH_MS) return
  const asked = performance.now()
  askedAt = asked
  try {
    const contacts = JSON.parse(await window.contactAPI.getRecipientDirectory())
    const index = await buildRecipientIndex(contacts, () => new Promise(resolve => setTimeout(resolve)))
    if (askedAt === asked) suggest.value = index
  } catch (error) {
    console.warn('The contacts could not be loaded:', error)
  }
}
