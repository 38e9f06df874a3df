/*
 * Works out how the mail being written can be signed and encrypted, and turns that into the
 * protection the window shows. A look-up asks for keys and certificates of the present sender and
 * recipients and puts the result in `abilities`. From that, from `mail.crypto` and from the method
 * last used, the computed values derive `protection`. Changes run the other way: they are written
 * to `mail.crypto`, and the computed values follow. Look-ups may overlap, so `latestLookUp`
 * decides which of them may write.
 */
import { computed, ref, shallowRef } from 'vue'
import type { EncryptChoice } from '#main/compose/channels.ts'
import { isValidEmail } from '#main/foundation/addresses/addressHeaders.ts'
import type { SenderIdentity } from '#main/foundation/addresses/senderIdentity.ts'
import { guarded } from '#main/foundation/failures.ts'
import type { CryptoMethod } from '#main/sending/channels.ts'
import { addressesOf, mail, origin, recipients } from '../composition.ts'
import { identityOf } from '../senders.ts'
import {
  type Abilities,
  type Ability,
  choiceFor,
  choiceForPeople,
  methodWithKeys,
  type Protection,
  protectionOf,
} from './cryptoChoice.ts'

const NONE: Ability = { keys: [], isAdvised: false, reachesAll: false, reachesAllSurely: false }
/**
 * Null keys mean "not known", an empty list means "none". `keep` tells them apart: it leaves
 * signing on where the keys are unknown, and gives it up only where there are none.
 */
const UNKNOWN: Ability = { ...NONE, keys: null }

/**
 * Shallow, so only replacing the whole object makes the computed values run again; a change inside
 * it would go unnoticed.
 */
export const abilities = shallowRef<Abilities>({ pgp: UNKNOWN, smime: UNKNOWN })
const latestMethod = ref<CryptoMethod>('pgp')
const isMethodChosen = ref(false)
let latestLookUp = Promise.resolve()

/** Whom a method reaches decides only until the user has. */
const weighed = computed<Abilities>(() => {
  const { pgp, smime } = abilities.value
  return isMethodChosen.value
    ? { pgp: { ...pgp, reachesAllSurely: false }, smime: { ...smime, reachesAllSurely: false } }
    : abilities.value
})
export const cryptoChoice = computed(() => choiceForPeople(mail.crypto, weighed.value))
export const protection = computed(() =>
  protectionOf(
    cryptoChoice.value,
    origin.value.protection ?? null,
    weighed.value,
    methodWithKeys(latestMethod.value, abilities.value),
  ),
)

/** For the present sender and recipients; done once what it found, or a later look, is in `abilities`. Never rejects. */
export function lookUpAbilities(): Promise<void> {
  const lookUp: Promise<void> = findAbilities().then(found => {
    // A look that was overtaken drops what it found and waits for the later one, so whoever
    // awaited the first also gets the state of the newest.
    if (lookUp !== latestLookUp) return latestLookUp
    // Read before `abilities` is replaced, because `protection` is computed from it and would
    // already give the new state.
    const shown = protection.value
    if (found) abilities.value = found
    keep(shown)
  })
  latestLookUp = lookUp
  return lookUp
}

/** What the window has shown stays on, whoever is added later: the send asks where that can't be. */
function keep(shown: Protection): void {
  if (shown.encrypt && !protection.value.encrypt) changeProtection({ method: shown.method, encrypt: 'on' })
  // Read again, since the line above may have changed both the method and the signing.
  const { method, sign } = protection.value
  if (shown.sign && !sign && abilities.value[method].keys?.length !== 0) changeProtection({ sign: true })
}

async function findAbilities(): Promise<Abilities | undefined> {
  const sender = identityOf(mail.from)
  const emails = addressesOf(recipients.value).filter(isValidEmail)
  // Without a sender, `abilities` stays as it was.
  if (!sender) return undefined
  const [pgp, smime] = await Promise.all([
    guarded('The OpenPGP keys could not be looked up:', () => pgpAbility(sender, emails), UNKNOWN),
    guarded('The certificates could not be looked up:', () => smimeAbility(sender, emails), UNKNOWN),
  ])
  return { pgp, smime }
}

async function pgpAbility(
  { mailAccountId: mail_account_id, fromAddress: from }: SenderIdentity,
  recipient_emails: string[],
): Promise<Ability> {
  const keys = await window.pgpAPI.listKeys({ mail_account_id, from, scope: 'private' })
  // Asked even before it is known whether the sender has a key, because `awaitsOwnKey` is needed
  // exactly when there is none.
  const theirs = await window.pgpAPI.recipientKeys({ mail_account_id, emails: recipient_emails })
  if (keys.length === 0)
    return {
      ...NONE,
      awaitsOwnKey: theirs.some(({ status, chosen }) => status === 'ok' && chosen?.source === 'trusted'),
    }
  const [own, advice] = await Promise.all([
    window.pgpAPI.ownEncryptionKey({ mail_account_id, from }),
    window.pgpAPI.autocrypt.getEncryptionRecommendation({ mail_account_id, recipient_emails }),
  ])
  // `every` is true for an empty list, so without the length check a mail with no recipients would
  // count as reaching all.
  const reachesAll = own.status === 'ok' && theirs.length > 0 && theirs.every(({ status }) => status === 'ok')
  return {
    keys,
    isAdvised: own.status === 'ok' && advice.ok && advice.recommendation === 'encrypt',
    reachesAll,
    reachesAllSurely:
      reachesAll && theirs.every(({ chosen }) => chosen?.source === 'own' || chosen?.source === 'trusted'),
  }
}

async function smimeAbility(
  { mailAccountId: mail_account_id, fromAddress: from }: SenderIdentity,
  recipient_emails: string[],
): Promise<Ability> {
  const keys = await window.smimeAPI.listCertificates({ mail_account_id, from, scope: 'private' })
  if (keys.length === 0) return NONE
  const advice = await window.smimeAPI.getEncryptionRecommendation({
    mail_account_id,
    from,
    recipient_emails,
  })
  // One recommendation answers for all three flags here, while OpenPGP weighs them one by one.
  const reachesAll = advice.ok && advice.recommendation === 'encrypt'
  return { keys, isAdvised: reachesAll, reachesAll, reachesAllSurely: reachesAll }
}

export function chooseMethod(method: CryptoMethod): void {
  // Set only here. When `keep` changes the method through `changeProtection`, that does not count
  // as the user's choice.
  isMethodChosen.value = true
  changeProtection({ method })
}

/** What is not named stays as it is. */
export function changeProtection(change: {
  method?: CryptoMethod
  encrypt?: EncryptChoice
  sign?: boolean
  signingKeyId?: number | null
}): void {
  // Both are taken before `latestMethod` and `mail.crypto` are written, since they are computed
  // from these.
  const [now, choice] = [protection.value, cryptoChoice.value]
  const method = change.method ?? now.method
  const isSameMethod = method === now.method
  const staysPgp = method === 'pgp' && isSameMethod
  // When only `encrypt` changes under OpenPGP, a `sign` of 'follow' is kept as such and not frozen
  // to the true or false it stands for just now.
  const keepsFollowing = staysPgp && choice.pgp.sign === 'follow'
  latestMethod.value = method
  const changed = choiceFor(
    method,
    // Another method must not switch encryption off unnoticed.
    change.encrypt ?? (!isSameMethod && now.encrypt ? 'on' : choice[now.method].encrypt),
    change.sign ?? (keepsFollowing ? 'follow' : now.sign),
    change.signingKeyId === undefined ? (isSameMethod ? now.signingKeyId : null) : change.signingKeyId,
  )
  // Who signs has not decided against the encryption that S/MIME may add by itself.
  mail.crypto = staysPgp && change.sign !== undefined ? { ...changed, smime: choice.smime } : changed
}
