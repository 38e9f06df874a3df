import type { DraftCryptoChoice, EncryptChoice } from '#main/compose/channels.ts'
import type { CryptoMethod } from '#main/sending/channels.ts'

/** What the mail leaves with. Only one method applies at a time. */
export interface Protection {
  method: CryptoMethod
  encrypts: boolean
  signs: boolean
  /** Null leaves the key or certificate to the main process. */
  signingKeyId: number | null
}

/** What the user switched on goes before what is advised; without either, the switches stand for `idleMethod`. */
export function protectionOf(
  { pgp, smime }: DraftCryptoChoice,
  isAdvised: Record<CryptoMethod, boolean>,
  idleMethod: CryptoMethod,
): Protection {
  const encrypts = (choice: EncryptChoice, method: CryptoMethod) =>
    choice === 'on' || (choice === 'auto' && isAdvised[method])
  const pgpEncrypts = encrypts(pgp.encrypt, 'pgp')
  const by = {
    pgp: {
      method: 'pgp',
      encrypts: pgpEncrypts,
      signs: pgp.sign === 'on' || (pgp.sign === 'follow' && pgpEncrypts),
      signingKeyId: pgp.signingKeyId,
    },
    smime: {
      method: 'smime',
      encrypts: encrypts(smime.encrypt, 'smime'),
      signs: smime.sign,
      signingKeyId: smime.signingCertId,
    },
  } as const
  if (smime.encrypt === 'on' || smime.sign) return by.smime
  if (pgp.sign === 'on' || by.pgp.encrypts) return by.pgp
  return by.smime.encrypts ? by.smime : by[idleMethod]
}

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
