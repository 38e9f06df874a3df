/*
 * Maps request names from pages to the functions that answer them, and adds little beyond checking
 * what comes in and goes out. Most account ids pass through `Number`, as a page may send text; the
 * summary gets its id untouched because it checks the type itself. A saved record is the one
 * answer that is stripped of its secrets here.
 */
import { signInPauseCause, signInPauseCauses } from '#main/connections/AccountSignInGate.ts'
import { getBridgeCertStatus, trustCurrentBridgeCertificate } from '#main/connections/trust/BridgeCertPin.ts'
import { CREDENTIAL_SECRET_KEYS } from '#main/foundation/records/MailAccountCredentials.ts'
import { addAccountMonitor } from '#main/live/monitors/ImapLiveSync.ts'
import {
  listMailAccountIdsWithoutCredentials,
  withStoredSecrets,
} from '#main/localCopy/accounts/MailAccountCredentialsDAO.ts'
import type { Handlers } from '#main/runtime/requests.ts'
import type { CredentialsWithoutSecrets } from './channels.ts'
import { getCredentialsSummaryForMailAccount } from './credentialsSummary.ts'
import { reauthMicrosoftAccount } from './oauth/MicrosoftReauth.ts'
import { isSameMailbox } from './sameMailbox.ts'
import { createOrUpdate } from './saveCredentials.ts'

/** What pages ask of the servers and sign-ins of accounts; no answer holds a secret. */
export const credentialsRequests = {
  'create-or-update-mailaccountcredentials': (_event, credentials) =>
    toRendererSafeCredentials(createOrUpdate(credentials)),
  'get-mail-account-credentials-summary': (_event, accountId) =>
    getCredentialsSummaryForMailAccount(accountId),
  'mail-account:is-same-mailbox': (_event, credentials) => isSameMailbox(withStoredSecrets(credentials)),
  'get-mail-accounts-without-credentials': () => listMailAccountIdsWithoutCredentials(),
  'mail-account:reauth-microsoft': (_event, accountId, flowId) =>
    reauthMicrosoftAccount(Number(accountId), typeof flowId === 'string' ? flowId : ''),
  'mail-account:sign-in-pause': (_event, accountId) => signInPauseCause(Number(accountId)),
  'mail-account:sign-in-pauses': () => signInPauseCauses(),
  'proton-bridge:get-certificate-status': (_event, accountId) => getBridgeCertStatus(Number(accountId)),
  'proton-bridge:trust-certificate': async (_event, accountId, expectedSha256) => {
    const result = await trustCurrentBridgeCertificate(Number(accountId), expectedSha256)
    // Monitoring starts only once the certificate was accepted; after a failure the page just gets
    // the result.
    if (result.ok) addAccountMonitor(Number(accountId))
    return result
  },
} satisfies Handlers

function toRendererSafeCredentials(credentials: object): CredentialsWithoutSecrets {
  // The secrets are deleted from a copy, so the object that `createOrUpdate` returned keeps them
  // for whoever else holds it. The copy is shallow, which is enough for keys at the top level.
  const safe = { ...credentials } as Record<string, unknown>
  for (const key of CREDENTIAL_SECRET_KEYS) delete safe[key]
  return safe as CredentialsWithoutSecrets
}
