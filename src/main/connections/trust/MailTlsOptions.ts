import type { ConnectionOptions, PeerCertificate } from 'node:tls'
import { isLocalProtonBridge } from '#main/foundation/LoopbackHost.ts'
import type { MailAccountCredentials } from '#main/foundation/records/MailAccountCredentials.ts'
import { MAIL_TLS_VERSION, mailSecureContext, mailTrustAnchors } from './MailTrustAnchors.ts'

/** The `code` of the error when a pinned local bridge shows another certificate. */
const BRIDGE_CERT_CHANGED = 'BRIDGE_CERT_CHANGED'

type MailTlsOptions = Pick<ConnectionOptions, 'minVersion' | 'ca' | 'secureContext' | 'checkServerIdentity'>

/**
 * The TLS settings of one mail connection, fresh for every call. Validation is always on. A pinned
 * local bridge is checked against its pin alone: its certificate names no host worth comparing.
 */
export function mailTlsOptions(
  credentials: Partial<MailAccountCredentials>,
  side: 'incoming' | 'outgoing',
): MailTlsOptions {
  const options: MailTlsOptions = { minVersion: MAIL_TLS_VERSION }
  const { provider, bridge_cert_pem: pem, bridge_cert_sha256: sha256 } = credentials
  if (isLocalProtonBridge(provider, credentials[`${side}_server`]) && pem && sha256) {
    options.ca = [pem]
    options.checkServerIdentity = (_host, certificate) => comparePin(certificate, sha256)
    return options
  }
  const anchors = mailTrustAnchors()
  if (anchors) Object.assign(options, { ca: anchors, secureContext: mailSecureContext() })
  return options
}

function comparePin(certificate: PeerCertificate | undefined, sha256: string): Error | undefined {
  if (certificate?.fingerprint256 === sha256) return undefined
  const error = new Error('Proton Bridge certificate does not match the pinned certificate')
  return Object.assign(error, { code: BRIDGE_CERT_CHANGED })
}
