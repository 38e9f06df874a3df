/*
 * Builds smimeAPI, the bridge functions for S/MIME certificates, with the certificate authorities
 * in the nested trustedCAs group. As with the OpenPGP methods, small adapters let the page pass a
 * bare id, fingerprint or flag where the channel takes an object. Changes to the certificates are
 * announced through onCertificatesChanged.
 */
import type { Calls } from '../../calls.ts'

export function smimeBridge({ request, subscription }: Calls) {
  // Turns a bare number into the { id } object that these channels take, so setPrimarySigning(3)
  // sends { id: 3 }. It serves both certificates and authorities; the channel it wraps decides
  // which of them the id refers to.
  const byId =
    <Answer>(send: (request: { id: number }) => Answer) =>
    (id: number) =>
      send({ id })
  // The same adapter for channels that look a certificate up by its fingerprint. The string is
  // sent exactly as given, with no change of case or separators.
  const byFingerprint =
    <Answer>(send: (request: { fingerprint: string }) => Answer) =>
    (fingerprint: string) =>
      send({ fingerprint })
  // These four are bound ahead of the object because their methods build the request themselves:
  // two supply defaults and two wrap their arguments.
  const listCertificates = request('smime:list-certificates')
  const setRevocationCheck = request('smime:set-revocation-check')
  const listAuthorities = request('smime:list-trusted-cas')
  const setAuthorityEnabled = request('smime:set-trusted-ca-enabled')
  return {
    smimeAPI: {
      // A filter that is null or left out is sent as an empty object. Any filter object passes
      // unchanged, since objects are always truthy.
      listCertificates: (filter?: Parameters<typeof listCertificates>[0] | null) =>
        listCertificates(filter || {}),
      getEncryptionRecommendation: request('smime:get-encryption-recommendation'),
      getSignerInfo: byFingerprint(request('smime:get-signer-info')),
      getCertificateDetails: byFingerprint(request('smime:get-certificate-details')),
      getRevocationCheck: request('smime:get-revocation-check'),
      // Sends the wanted state and does not toggle, so repeating a call sends the same request.
      setRevocationCheck: (enabled: boolean) => setRevocationCheck({ enabled }),
      importPKCS12: request('smime:import-pkcs12'),
      importCertificateFile: request('smime:import-certificate-file'),
      deleteCertificate: byId(request('smime:delete-certificate')),
      setPrimarySigning: byId(request('smime:set-primary-signing')),
      setPrimaryEncryption: byId(request('smime:set-primary-encryption')),
      setTrustStatus: request('smime:set-trust-status'),
      exportToFile: request('smime:export-to-file'),
      revalidateCertificate: byId(request('smime:revalidate-certificate')),
      getPendingReviewCount: request('smime:get-pending-review-count'),
      listKeychainIdentities: request('smime:list-keychain-identities'),
      importFromKeychain: request('smime:import-from-keychain'),
      ldapSearch: request('smime:ldap-search'),
      onCertificatesChanged: subscription('smime-certificates-changed'),
      trustedCAs: {
        // Without an argument this sends { onlyEnabled: false }; pass true to ask for the enabled
        // ones only.
        list: (onlyEnabled = false) => listAuthorities({ onlyEnabled }),
        add: request('smime:add-trusted-ca'),
        remove: byId(request('smime:remove-trusted-ca')),
        // Needs two fields, so byId cannot serve here; setEnabled(2, false) sends { id: 2,
        // enabled: false }.
        setEnabled: (id: number, enabled: boolean) => setAuthorityEnabled({ id, enabled }),
        restoreDefaults: request('smime:restore-default-cas'),
        factoryReset: request('smime:factory-reset-cas'),
      },
    },
  }
}
