import assert from 'node:assert/strict'
import { X509Certificate } from 'node:crypto'
import { test } from 'node:test'
import { VMC_ROOTS } from './VmcTrustAnchors.ts'

test('each root is the certificate that its fingerprint names', () => {
  const texts = VMC_ROOTS.filter(root => root.pem)
  assert.equal(texts.length, 4)
  for (const { name, sha256, pem } of texts) {
    const certificate = new X509Certificate(pem!)
    assert.equal(certificate.fingerprint256.replaceAll(':', '').toLowerCase(), sha256)
    assert.ok(certificate.subject.split('\n').includes(`CN=${name}`))
  }
})
