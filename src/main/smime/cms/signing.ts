import { createHash, sign } from 'node:crypto'
import { NULL, octetString, oid, sequence, set, smallInteger, tagged, time } from '../asn1/derWriter.ts'
import { readCerts, rsaCertificate } from '../certificates/SmimeX509.ts'
import { OID } from './algorithms.ts'
import { issuerAndSerial } from './identifiers.ts'

interface SigningInput {
  /** The entity exactly as it will be sent. */
  mimeBody: Buffer
  signingCertPem: string
  privateKeyPem: string
  /** Unreadable ones are left out. */
  intermediates?: readonly string[]
}

/** The signature part of a multipart/signed. Throws for a certificate or key that it cannot use. */
export function signDetached(input: SigningInput): { p7sDer: Buffer; micalg: 'sha-256' } {
  const cert = rsaCertificate(input.signingCertPem)
  const sha256 = sequence(oid(OID.sha256))
  const attribute = (type: string, value: Buffer) => sequence(oid(type), set(value))
  // Strict readers sort the attributes before they check the signature, as DER demands of a set.
  const attributes = [
    attribute(OID.contentType, oid(OID.data)),
    attribute(OID.messageDigest, octetString(createHash('sha256').update(input.mimeBody).digest())),
    attribute(OID.signingTime, time(new Date())),
  ].sort(Buffer.compare)
  const signerInfo = sequence(
    smallInteger(1),
    issuerAndSerial(cert),
    sha256,
    tagged(0, ...attributes),
    sequence(oid(OID.rsaEncryption), NULL),
    octetString(sign('sha256', set(...attributes), input.privateKeyPem)),
  )
  const certificates = [cert, ...readCerts(input.intermediates ?? [])].map(({ raw }) => raw)
  const signedData = sequence(
    smallInteger(1),
    set(sha256),
    sequence(oid(OID.data)),
    tagged(0, ...certificates),
    set(signerInfo),
  )
  return { p7sDer: sequence(oid(OID.signedData), tagged(0, signedData)), micalg: 'sha-256' }
}
