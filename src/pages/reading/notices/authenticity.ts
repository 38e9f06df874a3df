/*
 * Builds two notices about the sender of an open message: a fraud warning from the main process,
 * and a quiet summary of what the mail server and the app's own DKIM check found. Both are set up
 * once per message and return a function that is read reactively. They meet in ownChecks, keyed by
 * the mail's pid: the summary stores the DKIM result there, and the warning watches that entry and
 * analyzes again when it changes. The entry goes when the summary's scope ends.
 */
import { BadgeCheck, ShieldAlert, ShieldQuestionMark, TriangleAlert } from 'lucide'
import { computed, onScopeDispose, onWatcherCleanup, reactive, watch } from 'vue'
import type { DkimVerificationResult } from '#main/authenticity/channels.ts'
import { authenticitySettings, phishingChecks } from '#main/authenticity/settings.ts'
import { domainOfAuthValue } from '#main/authenticity/shared/alignment.ts'
import type { Mail } from '#main/foundation/records/Mail.ts'
import { useEvent } from '#pages/composables/useEvent.ts'
import { useQuery } from '#pages/composables/useQuery.ts'
import { useSetting } from '#pages/composables/useSetting.ts'
import { t } from '#pages/i18n.ts'
import { senderOf } from '#pages/people.ts'
import { detailOf } from '../links.ts'
import { isSenderProven, ownChecks, readOwnCheck } from '../senderProof.ts'
import type { Notice, NoticeSource } from './notice.ts'

const RETRY_MS = 3_000

/**
 * Lives outside the sources, so a dismissed mail stays dismissed when it is opened again while the
 * page lives.
 */
const dismissed = reactive(new Set<number>())

export const phishingNotice: NoticeSource = ({ mail, body }) => {
  const { pid } = mail.value
  // The main switch and each single check become watched settings, so changing one of them repeats
  // the analysis.
  const switches = [authenticitySettings.phishingEnabled, ...Object.values(phishingChecks)].map(declared =>
    useSetting(declared),
  )
  const { data, reload } = useQuery(() => window.channelAPI.invoke('phishing:analyze', { mailPid: pid }))
  // The analysis draws on the app's own check.
  watch([body.shown, () => ownChecks.get(pid), ...switches], reload)
  // A deferred result is asked for again after RETRY_MS. The cleanup drops the timer when newer
  // data arrives or the message closes, so at most one retry is waiting.
  watch(data, result => {
    if (!result?.deferred) return
    const timer = setTimeout(reload, RETRY_MS)
    onWatcherCleanup(() => clearTimeout(timer))
  })

  return () => {
    // Before the first answer data is empty, which leaves no signals and no risk level, and
    // therefore no notice.
    const { signals = [], riskLevel } = data.value ?? {}
    if (riskLevel !== 'warning' && riskLevel !== 'danger') {
      // The one sign that is off by default: who switched it on wants to see it.
      const external = signals.find(({ category }) => category === 'external_sender')
      return external
        ? { icon: TriangleAlert, label: t(external.titleKey), text: detailOf(external), isQuiet: true }
        : null
    }
    // Dismissing does not remove the warning: it turns quiet and loses its button, but keeps its
    // place in the trust line with tone and details.
    return {
      icon: TriangleAlert,
      tone: riskLevel,
      label: t(`authenticity.${riskLevel}`),
      text: t(`authenticity.${riskLevel}Text`),
      details: signals.map(detailOf),
      actions: dismissed.has(pid)
        ? []
        : [{ label: t('authenticity.dismiss'), run: () => dismissed.add(pid) }],
      isQuiet: dismissed.has(pid),
    }
  }
}

/** What the receiving server and the app's own DKIM check say about the sender's domain. */
export const senderCheckNotice: NoticeSource = ({ mail }) => {
  const { pid } = mail.value
  async function load(again?: boolean): Promise<void> {
    ownChecks.set(pid, await readOwnCheck(pid, again))
  }
  // The cache is emptied first, because storing the new check makes phishingNotice analyze again
  // at once.
  async function checkAgain(): Promise<void> {
    await window.channelAPI.invoke('phishing:invalidate-cache')
    await load(true)
  }
  void load()
  // The event comes for any mail, so those with another pid are passed over.
  useEvent('sender-checked', checkedPid => checkedPid === pid && load())
  onScopeDispose(() => ownChecks.delete(pid))

  const notice = computed((): Notice | null => {
    const dkim = ownChecks.get(pid)
    const verdict = verdictOf(mail.value)
    // A check waiting for the user's consent is mentioned only while the sender is unconfirmed; a
    // confirmed one needs no further proof.
    const isLeftToUser = dkim?.reason === 'not_asked' && verdict !== 'confirmed'
    const details = checksOf(mail.value, dkim)
    if (isLeftToUser) details.push(t('authenticity.notAsked'))
    // With neither server results nor a check of its own to tell of, the notice stays away instead
    // of calling the sender unconfirmed.
    if (details.length === 0) return null
    const domain = domainOfAuthValue(senderOf(mail.value).address)
    // A temperror may pass by itself and a failure may deserve a second look, so both offer
    // another check.
    const isOpenToDoubt = dkim?.status === 'fail' || dkim?.status === 'temperror'
    return {
      ...LOOKS[verdict],
      label: t(`authenticity.${verdict}`),
      text: t(`authenticity.${verdict}Text`, { domain }),
      details,
      actions: [
        ...(isLeftToUser ? [{ label: t('authenticity.checkNow'), run: checkAgain }] : []),
        ...(isOpenToDoubt ? [{ label: t('authenticity.checkAgain'), run: checkAgain }] : []),
      ],
      isQuiet: true,
    }
  })
  return () => notice.value
}

/**
 * The keys are also the verdicts and the last part of the translation keys, so a new verdict needs
 * its texts as well.
 */
const LOOKS = {
  confirmed: { icon: BadgeCheck },
  unconfirmed: { icon: ShieldQuestionMark },
  failed: { icon: ShieldAlert, tone: 'danger' },
} as const

/**
 * A DMARC failure is decided first and outweighs whatever isSenderProven would say.
 */
function verdictOf(mail: Mail): keyof typeof LOOKS {
  if (mail.auth_dmarc_result === 'fail') return 'failed'
  return isSenderProven(mail) ? 'confirmed' : 'unconfirmed'
}

/**
 * Lists the server's results, then the app's own, leaving out methods without a result. A DMARC
 * pass for shop.example reads "DMARC at your mail server: passed (shop.example)".
 */
function checksOf(mail: Mail, dkim: DkimVerificationResult | undefined): string[] {
  const inWords = (result: string, domain: string | null) => {
    // Results such as softfail or temperror have no words of their own and share those of 'open'.
    const word = t(
      `authenticity.results.${result === 'pass' || result === 'fail' || result === 'none' ? result : 'open'}`,
    )
    return domain ? `${word} (${domainOfAuthValue(domain)})` : word
  }
  const ofServer = (method: string, result: string | null, domain: string | null) =>
    result ? [t('authenticity.serverResult', { method, result: inWords(result, domain) })] : []
  return [
    ...ofServer('SPF', mail.auth_spf_result, mail.auth_spf_domain),
    ...ofServer('DKIM', mail.auth_dkim_result, mail.auth_dkim_domain),
    ...ofServer('DMARC', mail.auth_dmarc_result, mail.auth_dmarc_domain),
    ...(dkim && dkim.status !== 'unavailable'
      ? [t('authenticity.ownResult', { result: inWords(dkim.status, dkim.domain) })]
      : []),
    ...(dkim?.discrepancy ? [detailOf(dkim.discrepancy)] : []),
  ]
}
