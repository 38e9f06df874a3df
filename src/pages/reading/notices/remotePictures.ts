import { ImageOff } from 'lucide'
import type { Ref } from 'vue'
import { displayedSenderAddress } from '#main/foundation/addresses/displayTexts.ts'
import { isFreemailDomain } from '#main/foundation/addresses/freemail.ts'
import { useSetting } from '#pages/composables/useSetting.ts'
import { t } from '#pages/i18n.ts'
import { readingSettings } from '../settings.ts'
import { useTrustedDomains } from '../trustedDomains.ts'
import { domainOf, mayShowPictures, mayTrustSender, trustsPicturesOf } from '../useMessageBody.ts'
import type { NoticeSource } from './notice.ts'

export const remotePicturesNotice: NoticeSource = ({ mail, body }) => {
  const senders = useSetting(readingSettings.trustedSenders)
  const domains = useTrustedDomains()
  const adding = (list: Ref<string[]>, entry: string) => () => {
    list.value = [...list.value, entry]
  }

  return () => {
    if (!body.holdsPicturesBack.value) return null
    if (!mayShowPictures(mail.value))
      return { icon: ImageOff, label: t('reading.pictures.label'), text: t('reading.crypto.picturesRefused') }
    const actions = [{ label: t('reading.pictures.show'), run: body.allowPicturesOnce }]
    const sender = displayedSenderAddress(mail.value.mail_from)
    const isTrusted = trustsPicturesOf(mail.value)
    if (sender && !isTrusted && mayTrustSender(mail.value)) {
      const domain = domainOf(sender)
      actions.push({ label: t('reading.pictures.alwaysSender'), run: adding(senders, sender) })
      if (!isFreemailDomain(domain))
        actions.push({ label: t('reading.pictures.alwaysDomain', { domain }), run: adding(domains, domain) })
    }
    return {
      icon: ImageOff,
      label: t('reading.pictures.label'),
      text: t('reading.pictures.text'),
      actions,
      isQuiet: isTrusted,
    }
  }
}
