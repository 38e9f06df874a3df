import { computed, type Ref, ref, shallowRef, watch } from 'vue'
import type { InlinePictures } from '#main/attachments/channels.ts'
import type { DkimVerificationResult } from '#main/authenticity/channels.ts'
import { isRelaxedAligned } from '#main/authenticity/shared/alignment.ts'
import { hasFailedSenderCheck } from '#main/authenticity/shared/bimiEligibility.ts'
import type { MailText } from '#main/bodies/channels.ts'
import { beginningOf } from '#main/bodies/shared/textBeginning.ts'
import { displayedSenderAddress } from '#main/foundation/addresses/displayTexts.ts'
import { bodyNeedsFetch, mailBodyStateOf } from '#main/foundation/mails/MailBodyPlaceholders.ts'
import type { Mail } from '#main/foundation/records/Mail.ts'
import { encryptedSourceOf } from '#main/openpgp/shared/encryptedSource.ts'
import { nextTurn } from '#pages/composables/turns.ts'
import { useOnlineState } from '#pages/composables/useOnlineState.ts'
import { useQuery } from '#pages/composables/useQuery.ts'
import { useSetting } from '#pages/composables/useSetting.ts'
import { roleOf } from '#pages/mailCommands/target.ts'
import { prepareCleaning } from './frame/cleanAway.ts'
import type { Findings } from './frame/cleanMail.ts'
import type { ShownPictures } from './frame/frameDocument.ts'
import { isLongToShow } from './frame/viewAway.ts'
import { isSenderProven } from './senderProof.ts'
import { readingSettings } from './settings.ts'
import { drawableHtml, noteDrawing } from './stuckMails.ts'
import { useTrustedDomains } from './trustedDomains.ts'

/** Texts that were asked for before their message is drawn. */
const earlyTexts = new WeakMap<Mail, Promise<MailText | null>>()

export type MessageBody = ReturnType<typeof useMessageBody>

/** The text of an open message with its pictures. A text that is missing is fetched, and again when the line is back. */
export function useMessageBody(mail: Readonly<Ref<Mail>>) {
  const { isOnline } = useOnlineState()
  const pid = mail.value.pid
  const isShownWhole = ref(false)
  const isLeftOut = computed(() => isTextLeftOut(mail.value))
  /** Each save of a draft gives it a new date. */
  const writtenAt = computed(() => mail.value.date.getTime())
  let earlyText = takeEarlyText(mail.value)
  const { data: stored, isLoading } = useQuery(
    async () => {
      void writtenAt.value
      const [early, inFull] = [earlyText, isShownWhole.value]
      earlyText = undefined
      return isLeftOut.value ? (early ?? readText(pid, inFull)) : null
    },
    { staleOn: ['mail-crypto-content-updated'] },
  )
  const fetched = shallowRef<Mail | null>(null)
  const isFetching = ref(false)
  const current = computed(() => {
    if (mailBodyStateOf(mail.value) === 'present') return mail.value
    if (isLeftOut.value) return { mail_body: stored.value?.html ?? null }
    return fetched.value ?? mail.value
  })
  const state = computed(() => mailBodyStateOf(current.value))
  const html = computed(() => (state.value === 'present' ? (current.value.mail_body ?? '') : null))
  const beginning = computed(() => (html.value === null ? null : beginningOf(html.value)))
  const isCutShort = computed(() =>
    beginning.value !== html.value ? !isShownWhole.value : isLeftOut.value && stored.value?.isWhole === false,
  )
  const hasItsTurn = ref(false)
  void nextTurn().then(() => (hasItsTurn.value = true))
  const shown = computed(() => {
    const text = isCutShort.value ? beginning.value : html.value
    return hasItsTurn.value && text !== null ? drawableHtml(pid, text) : null
  })
  const isLong = computed(() => (shown.value === null ? isLeftOut.value : isLongToShow(shown.value)))
  const found = shallowRef<Findings | null>(null)
  watch(shown, text => text !== null && !isLong.value && noteDrawing(pid), { immediate: true })
  watch(found, () => requestIdleCallback(prepareCleaning))

  async function fetchBody({ inFull = false } = {}): Promise<void> {
    isFetching.value = true
    try {
      const { fetchFullMailBody, fetchMailBodyOnDemand } = window.emailAPI
      fetched.value = (await (inFull ? fetchFullMailBody(pid) : fetchMailBodyOnDemand(pid))) ?? fetched.value
    } catch (error) {
      console.error('The body could not be fetched:', error)
    } finally {
      isFetching.value = false
    }
    if (cameBackOnline) fetchMissing()
  }
  /** During an attempt, which may take long to fail without a line. */
  let cameBackOnline = false
  const isMissing = computed(() => !isLeftOut.value && bodyNeedsFetch(state.value))
  function fetchMissing(): void {
    cameBackOnline = isFetching.value && isOnline.value
    if (!isFetching.value && isMissing.value) void fetchBody()
  }
  // A sync may put off the text of a mail that it reads anew.
  watch([isOnline, isMissing], fetchMissing, { immediate: true })

  const inlinePictures = shallowRef<Record<string, string>>({})
  useQuery(
    async () => {
      for (let from: number | null = /cid:/i.test(html.value ?? '') ? 0 : null; from !== null; ) {
        const portion: InlinePictures = await window.attachmentAPI.getInlineImagePortion(pid, from)
        // Shown as they come: all at once would hold the window.
        inlinePictures.value = { ...inlinePictures.value, ...portion.pictures }
        from = portion.next
      }
    },
    { staleOn: ['network:status-changed'] },
  )

  return {
    state,
    /** The HTML that is to be shown, as its sender wrote it. */
    shown,
    /** What its frame has found in it. */
    found,
    /** Only the beginning of a very long text is there, until the user wants it whole. */
    isCutShort,
    showWhole(): void {
      isShownWhole.value = true
    },
    /** The text is on this device and will be here in a moment. */
    isBeingRead: computed(() => !hasItsTurn.value || (isLeftOut.value && isLoading.value)),
    /** A long text is cleaned and laid out in a process of its own. */
    isLong,
    isFetching,
    fetchBody,
    inlinePictures,
    ...useRemotePictures(mail, found),
  }
}

/** While the page draws the message, an answer would have to wait. */
export function readTextEarly(mail: Mail): void {
  if (!isTextLeftOut(mail)) return
  const text = readText(mail.pid, false)
  text.catch(() => {})
  earlyTexts.set(mail, text)
}

function takeEarlyText(mail: Mail): Promise<MailText | null> | undefined {
  const text = earlyTexts.get(mail)
  earlyTexts.delete(mail)
  return text
}

async function readText(pid: number, inFull: boolean): Promise<MailText | null> {
  const text = await window.emailAPI.getMailText(pid, inFull)
  for (let from = text?.next; text && from; ) {
    const more = await window.emailAPI.getMailText(pid, inFull, from)
    text.html += more?.html ?? ''
    from = more?.next
  }
  return text
}

/** A conversation comes without the texts of its closed mails, and without long ones. */
function isTextLeftOut(mail: Mail): boolean {
  return mail.listBodyState === 'present' && !mail.mail_body
}

function useRemotePictures(mail: Readonly<Ref<Mail>>, found: Readonly<Ref<Findings | null>>) {
  const isAllowedOnce = ref(false)
  const allowed = computed((): ShownPictures => {
    if (isAllowedOnce.value && mayShowPictures(mail.value)) return 'all'
    return trustsPicturesOf(mail.value) ? 'own' : 'none'
  })
  const addresses = computed(() => {
    const { remotePictures = [], ownPictures = [] } = found.value ?? {}
    return { none: [], own: ownPictures, all: remotePictures }[allowed.value]
  })
  const { data: shownPictures } = useQuery(
    async (): Promise<ShownPictures> => {
      const shown = allowed.value
      if (addresses.value.length === 0) return 'none'
      await window.channelAPI.invoke('remote-pictures:allow', addresses.value)
      return shown
    },
    { initial: 'none' },
  )
  return {
    shownPictures,
    holdsPicturesBack: computed(() => addresses.value.length < (found.value?.remotePictures.length ?? 0)),
    allowPicturesOnce(): void {
      isAllowedOnce.value = true
    },
  }
}

/** The user always wants the remote pictures of this sender, though not those of others whom he quotes. */
export const wantsPicturesOf = ({ mail_from }: Mail): boolean => {
  const sender = displayedSenderAddress(mail_from) ?? ''
  return (
    useSetting(readingSettings.trustedSenders).value.includes(sender) ||
    useTrustedDomains().value.includes(domainOf(sender))
  )
}

/**
 * Whether pictures load by themselves: the mail is proven to come from a sender whose pictures the user always wants.
 */
export function trustsPicturesOf(mail: Mail, ownCheck?: DkimVerificationResult): boolean {
  return wantsPicturesOf(mail) && mayTrustSender(mail) && isSenderProven(mail, ownCheck)
}

export const domainOf = (address: string) => address.slice(address.lastIndexOf('@') + 1)

/** Not when the sender seems to be forged, nor where a picture's address could carry decrypted text out. */
export function mayTrustSender(mail: Mail): boolean {
  if (hasFailedSenderCheck(mail) || roleOf(mail) === 'junk') return false
  // Of several addresses that a mail names as its sender's, the server may have checked another than the one shown.
  const { auth_dmarc_domain: checked } = mail
  if (checked && !isRelaxedAligned(checked, displayedSenderAddress(mail.mail_from))) return false
  return mail.crypto_content_status === null && !encryptedSourceOf(mail)
}

/** S/MIME encryption does not keep a stranger from writing a picture's address around the text; only a signature inside does. */
export function mayShowPictures(mail: Mail): boolean {
  return encryptedSourceOf(mail)?.method !== 'smime' || mail.smime_signature_valid === true
}
