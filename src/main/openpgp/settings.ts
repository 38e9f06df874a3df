import { setting } from '#main/foundation/settings.ts'

export const pgpSettings = {
  /** Answers the VKS look-up paths. */
  keyserver: setting('pgp.keyserver', 'https://keys.openpgp.org'),
  protonKeyserver: setting('pgp.protonKeyserver', 'https://mail-api.proton.me/pks/lookup'),
  /** An address at one of these is looked up at Proton first. */
  protonDomains: setting('pgp.protonDomains', ['proton.me', 'protonmail.com', 'pm.me']),
}
