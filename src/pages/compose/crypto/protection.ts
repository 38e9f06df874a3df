import { computed, ref, shallowRef } from 'vue'
import type { EncryptChoice } from '#main/compose/channels.ts'
import { isValidEmail } from '#main/foundation/addresses/addressHeaders.ts'
import type { SenderIdentity } from '#main/foundation/addresses/senderIdentity.ts'
import { guarded } from '#main/foundation/failures.ts'
import type { CryptoMethod } from '#main/sending/channels.ts'
import { addressesOf, mail, origin, recipients } from '../composition.ts'
import { identityOf } from '../senders.ts'
import { choiceFor, protectionOf } from './cryptoChoice.ts'

interface Ability {
  /** The sender's own keys or certificates. */
  keys: { id: number; email: string | null; fingerprint: string }[]
  /** Every recipient can read encrypted mail, and wants it. */
  isAdvised: boolean
}

const NONE: Ability = { keys: [], isAdvised: false }

export const abilities = shallowRef<Record<CryptoMethod, Ability>>({ pgp: NONE, smime: NONE })
const chosenMethod = ref<CryptoMethod | null>(null)
let latestLookUp = 0

export const protection = computed(() => {
  const { pgp, smime } = abilities.value
  const idleMethod = chosenMethod.value ?? (pgp.keys.length === 0 && smime.keys.length > 0 ? 'smime' : 'pgp')
  const came = origin.value.protection === 'device' ? idleMethod : origin.value.protection
  const isAdvised = {
    pgp: came === 'pgp' || (came !== 'smime' && pgp.isAdvised),
    smime: came === 'smime' || smime.isAdvised,
  }
  return protectionOf(mail.crypto, isAdvised, idleMethod)
})

/** For the present sender and recipients. Never rejects. */
export async function lookUpAbilities(): Promise<void> {
  const lookUp = ++latestLookUp
  const sender = identityOf(mail.from)
  const emails = addressesOf(recipients.value).filter(isValidEmail)
  if (!sender) return
  const [pgp, smime] = await Promise.all([
    guarded('The OpenPGP keys could not be looked up:', () => pgpAbility(sender, emails), NONE),
    guarded('The certificates could not be looked up:', () => smimeAbility(sender, emails), NONE),
  ])
  if (lookUp === latestLookUp) abilities.value = { pgp, smime }
}

async function pgpAbility(
  { mailAccountId: mail_account_id, fromAddress: from }: SenderIdentity,
  recipient_emails: string[],
): Promise<Ability> {
  const keys = await window.pgpAPI.listKeys({ mail_account_id, scope: 'private' })
  if (keys.length === 0) return NONE
  const [own, advice] = await Promise.all([
    window.pgpAPI.ownEncryptionKey({ mail_account_id, from }),
    window.pgpAPI.autocrypt.getEncryptionRecommendation({ mail_account_id, recipient_emails }),
  ])
  return { keys, isAdvised: own.status === 'ok' && advice.ok && advice.recommendation === 'encrypt' }
}

async function smimeAbility(
  { mailAccountId: mail_account_id, fromAddress: from }: SenderIdentity,
  recipient_emails: string[],
): Promise<Ability> {
  const keys = await window.smimeAPI.listCertificates({ mail_account_id, scope: 'private' })
  if (keys.length === 0) return NONE
  const advice = await window.smimeAPI.getEncryptionRecommendation({
    mail_account_id,
    from,
    recipient_emails,
  })
  return { keys, isAdvised: advice.ok && advice.recommendation === 'encrypt' }
}

/** What is not named stays as it is. */
export function changeProtection(change: {
  method?: CryptoMethod
  encrypt?: EncryptChoice
  sign?: boolean
  signingKeyId?: number | null
}): void {
  const now = protection.value
  const method = change.method ?? now.method
  const isSameMethod = method === now.method
  const keepsFollowing = method === 'pgp' && isSameMethod && mail.crypto.pgp.sign === 'follow'
  chosenMethod.value = method
  mail.crypto = choiceFor(
    method,
    // Another method must not switch encryption off unnoticed.
    change.encrypt ?? (!isSameMethod && now.encrypts ? 'on' : mail.crypto[now.method].encrypt),
    change.sign ?? (keepsFollowing ? 'follow' : now.signs),
    change.signingKeyId === undefined ? (isSameMethod ? now.signingKeyId : null) : change.signingKeyId,
  )
}
