import type { ConnectionOptions, PeerCertificate } from 'node:tls'
import { isLocalProtonBridge } from '#main/foundation/LoopbackHost.ts'
import type { MailAccountCredentials } from '#main/foundation/records/MailAccountCredentials.ts'
import { MAIL_TLS_VERSION, mailSecureContext, mailTrustAnchors } from './MailTrustAnchors.ts'

/** The `code` of the error when a pinned local bridge shows another certificate. */
const BRIDGE_CERT_CHANGED = 'BRIDGE_CERT_CHANGED'

type MailTlsOptions = Pick<ConnectionOptions, 'minVersion' | 'ca' | 'secureContext' | 'checkServerIdentity'>

interface MailTlsTarget {
  provider?: string | null
  /** The host that the connection goes to. */
  host?: string | null
  bridgeCertPem?: string | null
  bridgeCertSha256?: string | null
}

type TlsCredentials = Partial<MailAccountCredentials>

/**
 * The TLS settings of one mail connection, fresh for every call. Validation is always on. A pinned
 * local bridge is checked against its pin alone: its certificate names no host worth comparing.
 */
export function mailTlsOptions(target: MailTlsTarget): MailTlsOptions {
  const options: MailTlsOptions = { minVersion: MAIL_TLS_VERSION }
  const { provider, host, bridgeCertPem, bridgeCertSha256 } = target
  if (isLocalProtonBridge(provider, host) && bridgeCertPem && bridgeCertSha256) {
    options.ca = [bridgeCertPem]
    options.checkServerIdentity = (_host, certificate) => comparePin(certificate, bridgeCertSha256)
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

export function imapTlsOptions(credentials: TlsCredentials): MailTlsOptions {
  return mailTlsOptions({
    provider: credentials.provider,
    host: credentials.incoming_server,
    bridgeCertPem: credentials.bridge_cert_pem,
    bridgeCertSha256: credentials.bridge_cert_sha256,
  })
}

export function smtpTlsOptions(credentials: TlsCredentials): MailTlsOptions {
  return mailTlsOptions({
    provider: credentials.provider,
    host: credentials.outgoing_server,
    bridgeCertPem: credentials.bridge_cert_pem,
    bridgeCertSha256: credentials.bridge_cert_sha256,
  })
}
