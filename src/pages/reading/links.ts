import type { Finding } from '#main/authenticity/channels.ts'
import { SLOW_MS } from '#pages/betweenWindows/secondClicks.ts'
import { useConfirm } from '#pages/composables/useConfirm.ts'
import { t } from '#pages/i18n.ts'
import type { MailLink } from './frame/MailFrame.vue'

export const detailOf = ({ detailKey, detailParams = {} }: Finding) => t(detailKey, detailParams)

let latest = { href: '', at: 0 }

/** The one way out of a mail, whatever opened the link. The main process lets only web and mail addresses through. */
export async function openMailLink({ mailPid, href, text }: MailLink): Promise<void> {
  const { signals, confirm, host } = await window.channelAPI.invoke('phishing:check-link', {
    href,
    displayText: text,
    mailPid,
  })
  // Behind an email address the sender may have written a text, which must not stand in the question.
  const target = host ?? /^[\w.:@+-]{0,80}/.exec(href)![0]
  const isWanted =
    !confirm ||
    (await useConfirm().confirm({
      title: t('authenticity.linkTitle', { host: target }),
      message: signals.map(detailOf).join('\n\n') || t('authenticity.dangerText'),
      confirmLabel: t('authenticity.openLink'),
      variant: 'danger',
      waitsForMouse: true,
    }))
  // Many people double-click, and a link that signs somebody in works once.
  const isAgain = href === latest.href && performance.now() - latest.at < SLOW_MS
  if (!isWanted || isAgain) return
  latest = { href, at: performance.now() }
  await window.windowAPI.openUrlInSystemBrowser(href)
}
