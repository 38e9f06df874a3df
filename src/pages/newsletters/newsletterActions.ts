/*
 * Holds what the newsletter views need beyond their layout: how often a newsletter comes, its
 * cleaned name, the question before unsubscribing, the unsubscribing itself and the rebuilding of
 * the list. Asking and acting are separate, so a caller has to await the answer of the question
 * before it unsubscribes. The outcome is told in toasts or by the reading view's own notice, not
 * returned.
 */
import type { ListedNewsletter, Newsletter } from '#main/bodies/channels.ts'
import { cleanSenderName } from '#main/foundation/addresses/displayTexts.ts'
import { useConfirm } from '#pages/composables/useConfirm.ts'
import { useToast } from '#pages/composables/useToast.ts'
import { counted } from '#pages/formats.ts'
import { t } from '#pages/i18n.ts'
import { tellUnsubscribeOutcome } from '#pages/reading/notices/mailKinds.ts'

const DAY_MS = 24 * 60 * 60 * 1000
/** By the longest average pause between two issues, in days. */
const FREQUENCIES = [
  [2, 'daily'],
  [10, 'weekly'],
  [45, 'monthly'],
] as const

export function frequencyOf({ first_seen_date, last_seen_date, arrived_count }: ListedNewsletter): string {
  // A single issue has no pause to measure, and the division below would be by zero.
  if (arrived_count < 2) return ''
  // Issues have one pause fewer than their number: 5 issues over 28 days make 28 / 4 = 7 days,
  // which is over 2 but within 10, so "weekly". The first limit that fits wins, so the limits must
  // stay in ascending order.
  const pause = (last_seen_date - first_seen_date) / DAY_MS / (arrived_count - 1)
  return t(`newsletters.frequencies.${FREQUENCIES.find(([days]) => pause <= days)?.[1] ?? 'rarely'}`)
}

/** In a question about many of them. */
const NAMED = 10

export const nameOf = (newsletter: Newsletter): string =>
  cleanSenderName(newsletter.sender_name, newsletter.sender_email)

export const askToUnsubscribe = (newsletters: readonly Newsletter[]): Promise<boolean> =>
  useConfirm().confirm({
    title: counted('newsletters.unsubscribeQuestion', newsletters.length),
    message: newsletters.slice(0, NAMED).map(nameOf).join(', ') + (newsletters.length > NAMED ? ' …' : ''),
    confirmLabel: t('reading.unsubscribe.action'),
    variant: 'final',
  })

export async function unsubscribeFrom(newsletters: readonly Newsletter[]): Promise<void> {
  const ids = newsletters.map(({ id }) => id)
  // For one newsletter the outcome can be told in detail; a batch is only summed up by how many
  // succeeded.
  if (ids.length === 1) return tellUnsubscribeOutcome(await window.newsletterAPI.unsubscribe(ids[0]!))
  const count = (await window.newsletterAPI.unsubscribeBatch(ids)).filter(({ success }) => success).length
  if (count === ids.length) useToast().success(t('reading.unsubscribe.done.one-click'))
  else {
    const message = t('newsletters.unsubscribedSome', { count, total: ids.length })
    useToast().warning(`${message} ${t('reading.unsubscribe.instead')}`)
  }
}

export async function rebuildList(): Promise<void> {
  // The answer tells only whether the rebuilding began. A start stays silent, and a refusal gives
  // its reason, which is also part of the message key.
  const start = await window.newsletterAPI.regenerate()
  if (!start.started) useToast().info(t(`newsletters.notRebuilt.${start.reason}`))
}
