/*
 * Finds the keys for one OpenPGP send: an unlocked private key if it is to be signed, and one key
 * per address if it is to be encrypted. A signing key is chosen, then checked for revocation and
 * expiry, then unlocked. For encryption the stored status of each key is judged first and the
 * parsed key second, since a row can look valid while its subkey has expired. The caller gets
 * either everything it asked for or a typed error.
 */
import type { Key } from 'openpgp'
import { errorMessage } from '#main/foundation/failures.ts'
import { wasThreadEnded } from '#main/mime/parser/messageThreads.ts'
import { pgpKeyServes, selectPgpSigningKey } from '#main/openpgp/CryptoIdentity.ts'
import {
  getById,
  type KeyRow,
  listPrivateKeysForAccount,
  ownPgpEncryptionKey,
} from '#main/openpgp/keys/PGPKeyDAO.ts'
import { readArmoredKey, readArmoredPrivateKey, unlockPrivateKey } from '#main/openpgp/keys/PGPManager.ts'
import { findPgpRecipientKeys } from '#main/openpgp/keys/PgpRecipientKeyLookup.ts'
import { openPrivateKey, storedPassphrase } from '#main/openpgp/keys/sealedSecrets.ts'
import type { SendCryptoOptions } from '../channels.ts'
import { cryptoSendError } from '../shared/cryptoSendErrors.ts'
import { type CryptoParties, refuseFor } from './cryptoParties.ts'

// The keys of a send. Every refusal is a typed error, and their order is what the user is told first.

interface PgpSendKeys {
  /** Signs. */
  unlockedKey?: Uint8Array
  /** By address, the sender's among them. */
  recipientKeys?: Map<string, Key>
}

export async function resolvePgpSendKeys(
  parties: CryptoParties,
  options: SendCryptoOptions,
): Promise<PgpSendKeys> {
  // Signing is settled before any recipient is looked up, so a mail with a wrong passphrase and a
  // missing recipient key reports the passphrase. A field left undefined means that its step was
  // not asked for.
  return {
    unlockedKey: options.sign ? await resolvePgpSigningKey(parties, options) : undefined,
    recipientKeys: options.encrypt ? await resolvePgpRecipientKeys(parties) : undefined,
  }
}

const usualSigningKey = ({ accountId, from }: CryptoParties) =>
  selectPgpSigningKey(listPrivateKeysForAccount(accountId, from), from)

/** Of a key that the user has chosen he knows. */
export function refuseKeyOfOtherSender(parties: CryptoParties, options: SendCryptoOptions): void {
  // An id that finds no row does not count as a choice: the usual key is checked then, the same
  // one that resolvePgpSigningKey falls back to.
  const isAgreed = !options.sign || options.allowFromMismatch || getById(options.signingKeyId)
  if (!isAgreed && !usualSigningKey(parties).matchesFrom)
    throw cryptoSendError('PGP_SIGN_FROM_MISMATCH', [parties.from])
}

async function resolvePgpSigningKey(parties: CryptoParties, options: SendCryptoOptions): Promise<Uint8Array> {
  const { from } = parties
  const row = getById(options.signingKeyId) ?? usualSigningKey(parties).record
  if (!row?.is_private) throw cryptoSendError('PGP_NO_SIGNING_KEY')
  if (!pgpKeyServes(row, from))
    console.warn(`[PGP] The signing key ${row.fingerprint} is not stored under the From address`)
  if (row.is_revoked) throw cryptoSendError('PGP_SIGNING_KEY_REVOKED')
  const armored = openPrivateKey(row).value
  if (!armored) throw cryptoSendError('PGP_SIGNING_KEY_UNAVAILABLE')
  const key = await readArmoredPrivateKey(armored)
  // Comes before unlocking, so that nobody is asked for the passphrase of an expired key. An
  // 'unfit' result is not refused at this point.
  if ((await problemOf(key.getSigningKey())) === 'expired') throw cryptoSendError('PGP_OWN_KEY_EXPIRED')
  const passphrase = options.passphrase || storedPassphrase(row)
  return unlockPrivateKey(armored, passphrase).catch(error => {
    // An ended thread says nothing about the passphrase, so its error goes on unchanged instead of
    // being reported as a wrong one.
    if (wasThreadEnded(error)) throw error
    const code = passphrase ? 'PGP_PASSPHRASE_INVALID' : 'PGP_PASSPHRASE_REQUIRED'
    throw cryptoSendError(code, [row.fingerprint])
  })
}

/** The sender is always among them, so that the Sent copy can be read. */
async function resolvePgpRecipientKeys({
  accountId,
  from,
  recipients,
}: CryptoParties): Promise<Map<string, Key>> {
  // A sender who has no key passes both checks and is named further down under PGP_MISSING_KEYS.
  const own = ownPgpEncryptionKey(accountId, from)
  if (own.status === 'rejected') throw cryptoSendError('PGP_OWN_KEY_REJECTED', [from])
  if (own.status === 'expired') throw cryptoSendError('PGP_OWN_KEY_EXPIRED')
  const choices: [string, { status: string; chosen?: KeyRow | null }][] = [
    ...(await findPgpRecipientKeys(accountId, recipients)),
    [from, { status: own.status, chosen: own.record }],
  ]
  const having = (wanted: string) =>
    choices.flatMap(([address, { status }]) => (status === wanted ? address : []))
  refuseFor('PGP_REVOKED_KEYS', having('revoked'))
  refuseFor('PGP_UNTRUSTED_KEYS', having('unconfirmed'))
  refuseFor('EXPIRED_KEYS', having('expired'))
  refuseFor(
    'PGP_MISSING_KEYS',
    choices.flatMap(([address, { chosen }]) => (chosen?.armored_key ? [] : address)),
  )

  // The expiry stored by an earlier version is the primary key's; only the key itself tells of an expired subkey.
  const keys = new Map<string, Key>()
  // Gathered over all addresses before anything is thrown, so that one error can name everybody
  // concerned. The refusal of missing keys above is what makes the non-null assertions in the loop
  // hold.
  const problems = new Map<string, 'expired' | 'unfit'>()
  for (const [address, { chosen }] of choices) {
    const key = await readArmoredKey(chosen!.armored_key!)
    const problem = await problemOf(key.getEncryptionKey())
    if (problem) problems.set(address, problem)
    keys.set(address, key)
  }
  const havingProblem = (wanted: string) =>
    [...problems].flatMap(([address, problem]) => (problem === wanted ? address : []))
  if (problems.get(from) === 'expired') throw cryptoSendError('PGP_OWN_KEY_EXPIRED')
  refuseFor('EXPIRED_KEYS', havingProblem('expired'))
  // Some keys are made for signing alone.
  refuseFor('PGP_UNFIT_KEYS', havingProblem('unfit'))
  return keys
}

/**
 * Turns the rejection into a value and never rejects itself. Only the text of the error tells the
 * two cases apart; whatever does not mention expiry counts as 'unfit'.
 */
function problemOf(subkey: Promise<unknown>): Promise<'expired' | 'unfit' | null> {
  return subkey.then(
    () => null,
    error => (/expired/i.test(errorMessage(error)) ? 'expired' : 'unfit'),
  )
}
