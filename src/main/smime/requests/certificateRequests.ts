/*
 * Answers requests about stored S/MIME certificates: listing, details, trust, primary marks,
 * revocation checking and whether a message can be encrypted. Handlers check the payload, call the
 * certificate store and, after most changes to a single row, read it again so that the answer
 * shows its new state. Looking at a certificate often also schedules a revocation check for it;
 * the answer does not wait for that check.
 */
import { writeSetting } from '#main/foundation/settings.ts'
import { onDecryptionKeyRemoved } from '#main/openpgp/decryptionKeys.ts'
import type { Handlers } from '#main/runtime/requests.ts'
import { certificatesChanged } from '../certificates/certificatesChanged.ts'
import { trustedAnchors, validateChain } from '../certificates/chain.ts'
import * as certificates from '../certificates/SMIMECertificateDAO.ts'
import { caDisplayName, dnField, epochSeconds, readCerts, tryCert } from '../certificates/SmimeX509.ts'
import type { CertificateDetails, EncryptionRecommendation, Lookup } from '../channels.ts'
import { scheduleRevocationCheck } from '../revocation/SmimeRevocation.ts'
import { revocationCheckEnabled } from '../revocation/SmimeRevocationStatus.ts'
import { smimeSignerFacts } from '../SmimeSignerFacts.ts'
import { smimeSettings } from '../settings.ts'
import { isVouchedFor } from '../shared/SmimeSignatureVerdict.ts'
import { idOf, storedCertificate, toRenderer, trustOf, withCertificate } from './payloads.ts'

const PREVIEW_LENGTH = 5
const NO_FINGERPRINT = { ok: false, error: 'fingerprint is required' } as const

export const certificateRequests = {
  'smime:list-certificates': (_event, { mail_account_id, from, scope, trust_status } = {}) => {
    const accountId = typeof mail_account_id === 'number' ? mail_account_id : undefined
    // With both an account and a sender address the list holds the private certificates for that
    // identity, and scope and trust_status are ignored. Otherwise scope 'private' becomes
    // is_private 1, 'recipient' becomes 0, and other values set no is_private.
    const rows =
      accountId && from
        ? certificates.listPrivateCertsForAccount(accountId, from)
        : certificates.list({
            mail_account_id: accountId,
            is_private:
              scope === 'private' || scope === 'recipient' ? Number(scope === 'private') : undefined,
            trust_status: typeof trust_status === 'string' ? trust_status : undefined,
          })
    for (const row of rows) if (row.is_private) scheduleRevocationCheck(row.fingerprint)
    return rows.map(toRenderer)
  },
  'smime:get-signer-info': (_event, request) => {
    if (!request?.fingerprint) return NO_FINGERPRINT
    const facts = smimeSignerFacts(request.fingerprint)
    if (facts.found) scheduleRevocationCheck(request.fingerprint)
    return { ok: true, ...facts }
  },
  'smime:get-certificate-details': (_event, request) =>
    request?.fingerprint ? detailsOf(request.fingerprint) : NO_FINGERPRINT,
  'smime:get-revocation-check': () => ({ ok: true, enabled: revocationCheckEnabled() }),
  'smime:set-revocation-check': (_event, request) => {
    // Checking stays on unless the request says false outright, so a missing field or payload
    // enables it.
    const enabled = request?.enabled !== false
    // Written before the change is announced, so that whatever reacts to it reads the new setting.
    writeSetting(smimeSettings.checkRevocation, enabled)
    certificatesChanged()
    return { ok: true, enabled }
  },
  'smime:get-encryption-recommendation': (_event, request) => ({
    ok: true,
    ...recommend(request?.recipient_emails, Number(request?.mail_account_id), request?.from?.trim()),
  }),
  'smime:delete-certificate': (_event, request) => {
    certificates.remove(idOf(request))
    onDecryptionKeyRemoved('S/MIME certificate deleted')
    return { ok: true }
  },
  'smime:set-primary-signing': (_event, request) =>
    makePrimary(
      'is_primary_signing',
      idOf(request),
      'Only own (private-key) certificates can be a primary signing cert.',
    ),
  'smime:set-primary-encryption': (_event, request) =>
    makePrimary(
      'is_primary_encryption',
      idOf(request),
      'Only own certificates can be a primary encryption cert.',
    ),
  'smime:set-trust-status': (_event, request) => {
    // Both arguments are validated before the store is called, so a bad id or status leaves the
    // row as it was.
    certificates.setTrustStatus(idOf(request), trustOf(request.status))
    return withCertificate(request.id)
  },
  'smime:revalidate-certificate': (_event, request) => {
    certificates.revalidate(storedCertificate(idOf(request)))
    return withCertificate(request.id)
  },
  'smime:get-pending-review-count': () => {
    // A user without a certificate does not use S/MIME and need not be asked.
    const usesSmime = certificates.list({ is_private: 1 }).length > 0
    const waiting = usesSmime
      ? certificates.list({ is_private: 0, trust_status: 'pending', source: 'incoming-mail' })
      : []
    const preview = waiting
      .slice(0, PREVIEW_LENGTH)
      .map(({ id, email, subject_cn, fingerprint }) => ({ id, email, subject_cn, fingerprint }))
    // The count covers all that wait, while the preview is capped: with 12 waiting, count is 12
    // and preview has 5 entries.
    return { ok: true, count: waiting.length, preview }
  },
  'smime:ldap-search': () => ({
    ok: false,
    results: [],
    error: 'LDAP search is not yet implemented. Use manual .cer import or wait for the next release.',
  }),
} satisfies Handlers

function makePrimary(mark: 'is_primary_signing' | 'is_primary_encryption', id: number, whenNotOwn: string) {
  const { is_private, mail_account_id } = storedCertificate(id)
  // Both conditions are checked before anything is marked, because the mark is set for a
  // certificate within its account.
  if (!is_private) throw new Error(whenNotOwn)
  if (!mail_account_id) throw new Error('Certificate is not associated with a mail account.')
  certificates.setPrimary(mark, id, mail_account_id)
  return withCertificate(id)
}

function detailsOf(fingerprint: string): Lookup<CertificateDetails> {
  const facts = smimeSignerFacts(fingerprint)
  const row = certificates.getByFingerprintAny(fingerprint)
  // An unknown fingerprint is a normal answer, ok with found false, and not an error.
  if (!facts.found || !row) return { ok: true, found: false }
  const cert = tryCert(row.cert_pem)
  // The chain is built just for certificates of others that can be parsed; for own ones and
  // unreadable ones it stays null.
  const chain =
    cert && !facts.is_private
      ? validateChain(cert, readCerts(certificates.intermediatesOf(row)), trustedAnchors())
      : null
  // The fields after the spread win over those of the same name in facts. Without a known
  // revocation result, an own certificate gets null, and another one gets 'pending' or 'off',
  // depending on the setting. A missing not_before counts as 0 and so as already valid.
  return {
    ok: true,
    ...facts,
    id: row.id,
    fingerprint: row.fingerprint,
    organization: (cert && dnField(cert.subject, 'O')) ?? null,
    issuer: cert ? (dnField(cert.issuer, 'CN') ?? dnField(cert.issuer, 'O') ?? null) : row.issuer_dn,
    not_before: row.not_before,
    is_not_yet_valid: (row.not_before ?? 0) > epochSeconds(),
    chain: chain && {
      valid: chain.valid,
      reason: chain.reason ?? null,
      root: chain.anchor ? caDisplayName(chain.anchor.cert) : null,
    },
    revocation:
      facts.revocation ??
      (facts.is_private ? null : { status: revocationCheckEnabled() ? 'pending' : 'off' }),
  }
}

function recommend(
  addresses: string[] | undefined,
  accountId: number,
  from: string | undefined,
): EncryptionRecommendation {
  // Without recipients there is nothing to decide, so the sender's own certificate is not looked
  // up either.
  if (!Array.isArray(addresses) || addresses.length === 0)
    return { recommendation: 'disable', recipients: [], own_cert_missing: false }
  const emails = addresses.map(address => address.trim().toLowerCase())
  const recipients = certificates
    .chooseRecipientCertificates(emails)
    .map(({ address: email, chosen, named }) => {
      // When no certificate was chosen, one is still picked so that the page can show why: the
      // first that is not rejected, else the first at all. With a rejected and a pending one on
      // file, the pending one is reported.
      const row = chosen ?? named.find(({ trust_status }) => trust_status !== 'rejected') ?? named[0]
      if (row) scheduleRevocationCheck(row.fingerprint)
      return {
        email,
        has_certificate: row !== undefined,
        trust_status: row?.trust_status ?? null,
        is_expired: row !== undefined && certificates.isExpired(row),
        fingerprint: row?.fingerprint ?? null,
      }
    })

  // An account id that is missing became NaN, and NaN > 0 is false, so without an account or a
  // sender no own certificate is demanded.
  const needsOwn = Boolean(from) && accountId > 0
  const own = needsOwn ? certificates.getEncryptionCertForIdentity(accountId, from ?? '') : undefined
  if (own) scheduleRevocationCheck(own.fingerprint)
  const own_cert_missing = needsOwn && !own
  // One recipient without a vouched-for, unexpired certificate blocks encryption for the whole
  // message, and so does a missing own certificate.
  const canEncrypt =
    !own_cert_missing && recipients.every(entry => isVouchedFor(entry.trust_status) && !entry.is_expired)
  return { recommendation: canEncrypt ? 'encrypt' : 'cannot-encrypt', recipients, own_cert_missing }
}
