import { ImageOff } from 'lucide'
import type { Ref } from 'vue'
import { displayedSenderAddress } from '#main/foundation/addresses/displayTexts.ts'
import { isFreemailDomain } from '#main/foundation/addresses/freemail.ts'
import { useSetting } from '#pages/composables/useSetting.ts'
import { t } from '#pages/i18n.ts'
import { isSenderProven } from '../senderProof.ts'
import { readingSettings } from '../settings.ts'
import { useTrustedDomains } from '../trustedDomains.ts'
import {
  domainOf,
  mayShowPictures,
  mayTrustSender,
  trustsPicturesOf,
  wantsPicturesOf,
} from '../useMessageBody.ts'
import type { NoticeSource } from './notice.ts'

export const remotePicturesNotice: NoticeSource = ({ mail, body }) => {
  const senders = useSetting(readingSettings.trustedSenders)
  const domains = useTrustedDomains()

  return () => {
    if (!body.holdsPicturesBack.value) return null
    if (!mayShowPictures(mail.value))
      return { icon: ImageOff, label: t('reading.pictures.label'), text: t('reading.crypto.picturesRefused') }
    const actions = [{ label: t('reading.pictures.show'), run: body.allowPicturesOnce }]
    const sender = displayedSenderAddress(mail.value.mail_from)
    const isWanted = wantsPicturesOf(mail.value)
    const isProven = isSenderProven(mail.value)
    if (sender && !isWanted && mayTrustSender(mail.value)) {
      const domain = domainOf(sender)
      const adding = (list: Ref<string[]>, entry: string) => () => {
        list.value = [...list.value, entry]
        // They load by themselves only where the sender is proven, but these are what the user has just asked for.
        if (!isProven) body.allowPicturesOnce()
      }
      actions.push({ label: t('reading.pictures.alwaysSender'), run: adding(senders, sender) })
      if (!isFreemailDomain(domain))
        actions.push({ label: t('reading.pictures.alwaysDomain', { domain }), run: adding(domains, domain) })
    }
    return {
      icon: ImageOff,
      label: t('reading.pictures.label'),
      text:
        isWanted && !isProven
          ? t('authenticity.unconfirmedText', { domain: domainOf(sender ?? '') })
          : t('reading.pictures.text'),
      actions,
      isQuiet: trustsPicturesOf(mail.value),
    }
  }
}
