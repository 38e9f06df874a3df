import { KeyRound } from 'lucide'
import { computed, type Ref, ref, shallowRef } from 'vue'
import { displayedSenderAddress } from '#main/foundation/addresses/displayTexts.ts'
import type { Mail } from '#main/foundation/records/Mail.ts'
import type { KeyHint, PgpKey } from '#main/openpgp/channels.ts'
import { readableFingerprint } from '#main/openpgp/shared/keyState.ts'
import { useConfirm } from '#pages/composables/useConfirm.ts'
import { useEvent } from '#pages/composables/useEvent.ts'
import { useQuery } from '#pages/composables/useQuery.ts'
import { useToast } from '#pages/composables/useToast.ts'
import { t } from '#pages/i18n.ts'
import type { Notice, NoticeSource } from './notice.ts'

type Key = Pick<PgpKey, 'id' | 'email' | 'fingerprint'>

/** Counts the decisions made in this window, so that every open message reads its keys again. */
const decisions = ref(0)
const decided = new Set<string>()
/** A key may be decided about once for each address. */
const decisionOn = ({ id, email }: Pick<Key, 'id' | 'email'>) => `${id} ${email}`

async function decide(
  key: Pick<Key, 'id' | 'email'>,
  outcome: Promise<{ ok: true } | { ok: false; error: string }>,
): Promise<void> {
  const answer = await outcome
  if (!answer.ok) throw new Error(answer.error)
  decided.add(decisionOn(key))
  decisions.value++
}

export const keepKey = (id: number) => decide({ id, email: null }, window.pgpAPI.keepConfirmedKey(id))
const reject = (key: Key) =>
  decide(key, window.pgpAPI.setTrustStatus({ id: key.id, status: 'rejected', email: key.email }))

/** Shows the fingerprint first: anybody can make a key with any name. */
export async function confirmKey(key: Key): Promise<void> {
  const { id, email, fingerprint } = key
  const isConfirmed = await useConfirm().confirm({
    title: t('reading.keys.confirmTitle', { address: email ?? t('autoImportedKeyHint.unknown') }),
    message: t('reading.keys.confirmText', { fingerprint: readableFingerprint(fingerprint) }),
    confirmLabel: t('reading.keys.confirm'),
  })
  if (isConfirmed) await decide(key, window.pgpAPI.setTrustStatus({ id, status: 'trusted', email }))
}

/** The stored keys under the sender's address. */
export function useSenderKeys(mail: Readonly<Ref<Mail>>, isWanted = () => true) {
  const sender = computed(() => (isWanted() ? displayedSenderAddress(mail.value.mail_from) : null))
  const load = async () => {
    void decisions.value
    return sender.value ? window.pgpAPI.getPublicKeys([sender.value]) : []
  }
  return useQuery(load, { initial: [], staleOn: ['pgp-auto-imported-key', 'mail-crypto-content-updated'] })
    .data
}

/** A key that came with this mail and asks for a decision, or competes with the confirmed one. */
export const senderKeyNotice: NoticeSource = ({ mail }) => {
  const { pid, mail_account_id } = mail.value
  const keys = useSenderKeys(mail)
  /** Imported from an attachment just now; it may be anybody's. */
  const imported = shallowRef<KeyHint[]>([])
  useEvent('pgp-auto-imported-key', hint => {
    if (hint.source_mail_pid !== pid) return
    decided.delete(decisionOn(hint))
    imported.value = [...imported.value, hint]
  })
  const { data: report } = useQuery(async () => {
    const sender = displayedSenderAddress(mail.value.mail_from)
    if (!sender || keys.value.length + imported.value.length < 2) return undefined
    return (await window.pgpAPI.recipientKeys({ mail_account_id, emails: [sender] }))[0]
  })

  return (): Notice | null => {
    const ofThisMail = keys.value.filter(key => key.source_mail_pid === pid)
    const asked = imported.value.filter(hint => !decided.has(decisionOn(hint)))
    const { email: sender, status, chosen, conflicts = [] } = report.value ?? {}
    const confirmedFor = status === 'ok' && chosen?.source === 'trusted' ? sender : undefined
    const rival =
      ofThisMail.find(key => conflicts.some(({ id }) => id === key.id)) ??
      asked.find(({ id, email, is_revoked }) => email === confirmedFor && id !== chosen?.id && !is_revoked)
    if (rival && chosen) {
      return {
        icon: KeyRound,
        tone: 'warning',
        label: t('reading.keys.conflictLabel'),
        text: t('reading.keys.conflict', { address: rival.email ?? '' }),
        details: [
          t('reading.keys.confirmedKey', { fingerprint: readableFingerprint(chosen.fingerprint) }),
          t('reading.keys.newKey', { fingerprint: readableFingerprint(rival.fingerprint) }),
        ],
        actions: [
          {
            label: t('reading.keys.keep'),
            run: () => decide(rival, window.pgpAPI.keepConfirmedKey(chosen.id)),
          },
          { label: t('reading.keys.useNew'), run: () => confirmKey(rival) },
          { label: t('reading.keys.reject'), run: () => reject(rival) },
        ],
      }
    }

    // Of the sender's others the user knows, and stays with the confirmed one.
    const key = [...ofThisMail, ...asked].find(
      ({ email, trust_status, is_revoked }) =>
        is_revoked || (trust_status === 'pending' && email !== confirmedFor),
    )
    if (!key) return null
    const address = key.email ?? key.label ?? ''
    const notice = {
      icon: KeyRound,
      label: t('reading.keys.foundLabel'),
      details: [
        t('reading.signature.pgpKey', { fingerprint: readableFingerprint(key.fingerprint) }),
        ...key.validation_warnings,
      ],
    }
    if (key.is_revoked)
      return { ...notice, tone: 'warning', text: t('reading.keys.foundRevoked', { address }), isQuiet: true }
    return {
      ...notice,
      text: t('reading.keys.found', { address }),
      actions: [
        { label: t('reading.keys.confirm'), run: () => confirmKey(key) },
        { label: t('reading.keys.reject'), run: () => reject(key) },
      ],
    }
  }
}

/** Tells the user how it went; a key that needs a decision shows as a banner. */
export async function importKeysFromFiles(files: readonly { id: number }[]): Promise<void> {
  const unavailable = { ok: false, reason: 'unavailable' } as const
  const results = await Promise.all(
    files.map(({ id }) => window.pgpAPI.importKeyFromAttachment(id).catch(() => unavailable)),
  )
  const keys = results.flatMap(result => (result.ok ? result.keys : []))
  const failure = results.find(result => !result.ok)
  if (keys.length === 0 && failure) useToast().error(t(`reading.keys.notImported.${failure.reason}`))
  else useToast().success(t(keys.some(key => key.inserted) ? 'reading.keys.imported' : 'reading.keys.known'))
}
