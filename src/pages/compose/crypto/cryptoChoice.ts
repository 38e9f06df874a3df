import type { DraftCryptoChoice, EncryptChoice } from '#main/compose/channels.ts'
import type { ContentProtection, CryptoMethod, SendCryptoOptions } from '#main/sending/channels.ts'

/** What the mail leaves with: the window shows it, and the sender gets it. Without a key id the sender's usual key signs. */
export type Protection = Pick<SendCryptoOptions, 'method' | 'encrypt' | 'sign' | 'signingKeyId'>

interface SigningKey {
  id: number
  email: string | null
  fingerprint: string
  is_expired?: boolean
  is_revoked?: boolean
}

export interface Ability {
  /** The sender's own keys or certificates; null while they are not known, which counts as having them. */
  keys: SigningKey[] | null
  /** Every recipient can read encrypted mail, and wants it. */
  isAdvised: boolean
  /** Every recipient has a key or certificate for it, and so has the sender. */
  reachesAll: boolean
  /** The same without keys that merely came with a mail, which may be anybody's. */
  reachesAllSurely: boolean
  /** The user has confirmed the key of a recipient, and lacks one of his own. */
  awaitsOwnKey?: boolean
}

export type Abilities = Record<CryptoMethod, Ability>

/**
 * The wish of the user in terms of what the sender has keys for, and the recipients: others may have been chosen since.
 */
export function choiceForPeople(choice: DraftCryptoChoice, abilities: Abilities): DraftCryptoChoice {
  const { pgp, smime } = choice
  const lacks = (method: CryptoMethod) =>
    (choice[method].encrypt === 'on' ? methodForAll : methodWithKeys)(method, abilities) !== method
  if (lacks('pgp') && (pgp.encrypt === 'on' || pgp.sign === 'on'))
    return choiceFor('smime', pgp.encrypt, pgp.sign !== 'off', null)
  if (lacks('smime') && (smime.encrypt === 'on' || smime.sign))
    return choiceFor('pgp', smime.encrypt, smime.sign, null)
  return choice
}

/**
 * Only one method applies at a time. What the user switched on goes before what is advised, but OpenPGP's "Sign" alone
 * gives way to S/MIME that encrypts; without either, the switches stand for `idleMethod`. A signature needs a key, but a
 * mail that shall be encrypted never goes in plain for want of one: the send asks.
 */
export function protectionOf(
  { pgp, smime }: DraftCryptoChoice,
  came: ContentProtection | null,
  abilities: Abilities,
  idleMethod: CryptoMethod,
): Protection {
  const cameBy = came && methodForAll(came === 'device' ? idleMethod : came, abilities)
  const isAdvised = (method: CryptoMethod) => (cameBy ? cameBy === method : abilities[method].isAdvised)
  const encrypts = (method: CryptoMethod, choice: EncryptChoice) =>
    choice === 'on' || (choice === 'auto' && isAdvised(method))
  const hasKeys = (method: CryptoMethod) => abilities[method].keys?.length !== 0
  const keyOf = (method: CryptoMethod, id: number | null) =>
    abilities[method].keys?.some(key => key.id === id) === false ? null : id
  const pgpEncrypts = encrypts('pgp', pgp.encrypt)
  const signs = pgp.sign === 'on' || (pgp.sign === 'follow' && pgpEncrypts)
  const by = {
    pgp: {
      method: 'pgp',
      encrypt: pgpEncrypts,
      sign: hasKeys('pgp') && signs,
      signingKeyId: keyOf('pgp', pgp.signingKeyId),
    },
    smime: {
      method: 'smime',
      encrypt: encrypts('smime', smime.encrypt),
      sign: hasKeys('smime') && (smime.sign || signs),
      signingKeyId: keyOf('smime', smime.signingCertId),
    },
  } as const
  if (smime.encrypt === 'on' || smime.sign) return by.smime
  // A key that merely came with a mail may be anybody's.
  if (by.pgp.encrypt && (abilities.pgp.reachesAllSurely || !by.smime.encrypt)) return by.pgp
  if (by.smime.encrypt) return by.smime
  return pgp.sign === 'on' ? by.pgp : by[idleMethod]
}

/** The other method, when the sender has keys for that one alone. */
export function methodWithKeys(wanted: CryptoMethod, abilities: Abilities): CryptoMethod {
  const other = wanted === 'pgp' ? 'smime' : 'pgp'
  return abilities[wanted].keys?.length === 0 && abilities[other].keys?.length ? other : wanted
}

/** The same for a mail that shall be encrypted: also when the other method alone reaches every recipient, and surely. */
function methodForAll(wanted: CryptoMethod, abilities: Abilities): CryptoMethod {
  const usable = methodWithKeys(wanted, abilities)
  const other = usable === 'pgp' ? 'smime' : 'pgp'
  return abilities[other].reachesAllSurely && !abilities[usable].reachesAll ? other : usable
}

/** With the usual key of whoever sends it. */
export const withoutKeys = ({ pgp, smime }: DraftCryptoChoice): DraftCryptoChoice => ({
  pgp: { ...pgp, signingKeyId: null },
  smime: { ...smime, signingCertId: null },
})

/** The switches for one method, with the other one off. */
export function choiceFor(
  method: CryptoMethod,
  encrypt: EncryptChoice,
  sign: boolean | 'follow',
  signingKeyId: number | null,
): DraftCryptoChoice {
  return method === 'pgp'
    ? {
        pgp: { encrypt, sign: sign === 'follow' ? sign : sign ? 'on' : 'off', signingKeyId },
        smime: { encrypt: 'off', sign: false, signingCertId: null },
      }
    : {
        pgp: { encrypt: 'off', sign: 'follow', signingKeyId: null },
        smime: { encrypt, sign: sign === true, signingCertId: signingKeyId },
      }
}
