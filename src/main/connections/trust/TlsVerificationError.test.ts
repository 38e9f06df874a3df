/*
 * Feeds hand-made errors and texts to the functions that explain a rejected certificate, and so
 * fixes which source wins, how exactly a code must match and which names are shown.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import {
  certificateNamesOf,
  certificateProblemOf,
  certificateProblemOfText,
  isCertificateRejectedError,
} from './TlsVerificationError.ts'

test('a certificate problem is read from codes first, then from texts', () => {
  // In the third case the outer text says expired, but the code in the cause wins and gives
  // `hostname`.
  const cases: [error: unknown, problem: string | undefined][] = [
    [{ code: 'CERT_HAS_EXPIRED' }, 'expired'],
    [{ cause: { code: 'DEPTH_ZERO_SELF_SIGNED_CERT' } }, 'untrusted'],
    [{ message: 'certificate has expired', cause: { code: 'ERR_TLS_CERT_ALTNAME_INVALID' } }, 'hostname'],
    [{ code: 'ESOCKET', message: 'Greeting failed: self-signed certificate' }, 'untrusted'],
    [{ code: 'BRIDGE_CERT_CHANGED', message: 'Changed' }, undefined],
    [null, undefined],
  ]
  for (const [error, problem] of cases)
    assert.equal(certificateProblemOf(error), problem, JSON.stringify(error))
  // A code counts only as a whole word: with `X_` before it or `X` behind it, nothing is found.
  const texts: [text: string, problem: string | undefined][] = [
    ['imap lease failed for account 3: CERT_HAS_EXPIRED', 'expired'],
    ['X_CERT_HAS_EXPIRED or CERT_HAS_EXPIREDX', undefined],
    ['UNABLE_TO_GET_ISSUER_CERT_LOCALLY', 'untrusted'],
    ["Hostname/IP does not match certificate's altnames: IP", 'hostname'],
  ]
  for (const [text, problem] of texts) assert.equal(certificateProblemOfText(text), problem, text)
  // A changed pin is a rejection although it has no named problem; text without a code is not
  // enough here.
  assert.equal(isCertificateRejectedError({ cause: { code: 'BRIDGE_CERT_CHANGED' } }), true)
  assert.equal(isCertificateRejectedError({ message: 'self-signed certificate' }), false)
})

test('the names of a certificate', () => {
  // Of eight entries, the repeated a.test and the URI drop out, and the list ends at five names,
  // so `e` is cut.
  const subjectaltname = 'DNS:a.test, DNS:a.test, IP Address:10.0.0.1, URI:x:y, DNS:b, DNS:c, DNS:d, DNS:e'
  const names = certificateNamesOf({ cause: { cert: { subjectaltname } } })
  assert.deepEqual(names, ['a.test', '10.0.0.1', 'b', 'c', 'd'])
  assert.deepEqual(certificateNamesOf({ cert: { subject: { CN: ' mail.test ' } } }), ['mail.test'])
  assert.deepEqual(certificateNamesOf({ cert: { subject: {} } }), [])
})
