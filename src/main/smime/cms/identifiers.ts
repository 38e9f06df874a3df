import type { X509Certificate } from 'node:crypto'
import { integerHex, isContext, type MaybeNode, nodeBytes, octetStringValue } from '../asn1/Asn1Tlv.ts'
import { sequence } from '../asn1/derWriter.ts'
import { certDerParts } from '../certificates/SmimeX509.ts'

// A message names its signer and its recipients by issuer and serial number, or by the identifier of their key.

export function issuerAndSerial(cert: X509Certificate): Buffer {
  const { issuer, serial } = certDerParts(cert)
  return sequence(issuer, serial)
}

export function matchesSid(cert: X509Certificate, identifier: MaybeNode): boolean {
  if (!identifier) return false
  try {
    const facts = certDerParts(cert)
    if (isContext(identifier, 0))
      return octetStringValue(identifier).toString('hex') === facts.subjectKeyIdHex
    const [issuer, serial] = identifier.children
    return (
      issuer !== undefined && nodeBytes(issuer).equals(facts.issuer) && integerHex(serial) === facts.serialHex
    )
  } catch {
    return false
  }
}
