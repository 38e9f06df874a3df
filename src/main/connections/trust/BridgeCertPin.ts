import { errorMessage } from '#main/foundation/failures.ts'
import { isLocalProtonBridge, isLoopbackHost, isProtonBridgeProvider } from '#main/foundation/LoopbackHost.ts'
import {
  type MailAccountCredentials,
  starttlsFromRow,
} from '#main/foundation/records/MailAccountCredentials.ts'
import { accountServices, type BridgeCertificate } from '../accountServices.ts'
import { probeBridgeCertificate } from './BridgeCertProbe.ts'

/**
 * A local mail bridge signs its own certificate, which nothing can vouch for. It is pinned on
 * first contact, every later connection is checked against the pin, and only the user replaces it.
 */

/** The message of the error with which a bridge account on a foreign host is refused. */
export const PROTON_BRIDGE_HOST_NOT_LOOPBACK = 'PROTON_BRIDGE_HOST_NOT_LOOPBACK'

export interface BridgeCertificateStatus {
  /** The pinned fingerprint and when it was pinned. */
  pinned?: string
  pinnedAt?: number
  /** What the bridge presents now, or why it could not be asked. */
  current?: string
  error?: string
}

export type BridgeTrustResult =
  | { ok: true; sha256: string }
  | {
      ok: false
      reason: 'not-a-bridge-account' | 'unreachable' | 'fingerprint-mismatch' | 'not-stored'
      current?: string
    }

/** Connections that start together share one. */
const probes = new Map<number, Promise<BridgeCertificate>>()

/** Such an account could never connect, and must not: a name may be answered with a foreign address. */
export function hasForeignBridgeHost(
  credentials: Partial<MailAccountCredentials> | null | undefined,
): boolean {
  if (!credentials || !isProtonBridgeProvider(credentials.provider)) return false
  return !isLoopbackHost(credentials.incoming_server) || !isLoopbackHost(credentials.outgoing_server)
}

/**
 * Puts the pin of a local bridge on the record that a connection is about to be built from, and
 * fetches it when there is none. The record's own pin is trusted: one that a page sent goes
 * through the credentials store first. Never fails; without a pin the connection is refused.
 */
export async function ensureBridgeCertPinned(credentials: Partial<MailAccountCredentials>): Promise<void> {
  const isOverTls = credentials.incoming_secure || starttlsFromRow(credentials, 'incoming')
  if (!isLocalBridge(credentials) || !isOverTls) return
  if (credentials.bridge_cert_pem && credentials.bridge_cert_sha256) return

  const accountId = Number(credentials.mail_account_id) || 0
  try {
    const pin = await (accountId > 0 ? pinOfAccount(accountId, credentials) : probe(credentials))
    credentials.bridge_cert_pem = pin.pem
    credentials.bridge_cert_sha256 = pin.sha256
  } catch (error) {
    const account = accountId > 0 ? ` for account ${accountId}` : ''
    console.warn(`[BridgeCertPin] Could not fetch the Bridge certificate${account}: ${errorMessage(error)}`)
  }
}

/** Throws also when the stored pin cannot be read: whatever answers on the port would pass for the bridge. */
async function pinOfAccount(
  accountId: number,
  credentials: Partial<MailAccountCredentials>,
): Promise<BridgeCertificate> {
  const { getBridgeCertForMailAccount, setBridgeCertForMailAccount } = accountServices()
  const stored = getBridgeCertForMailAccount(accountId)
  if (stored) return stored
  const running = probes.get(accountId) ?? probe(credentials).finally(() => probes.delete(accountId))
  probes.set(accountId, running)
  const presented = await running
  if (setBridgeCertForMailAccount(accountId, presented, { onlyIfUnpinned: true }))
    console.info(
      `[BridgeCertPin] Pinned the Bridge certificate for account ${accountId}: ${presented.sha256}`,
    )
  // Another connection may have been first: its pin wins.
  return getBridgeCertForMailAccount(accountId) ?? presented
}

/** The pin beside what the bridge presents now; nothing for an account without a local bridge. */
export async function getBridgeCertStatus(accountId: number): Promise<BridgeCertificateStatus | undefined> {
  const credentials = localBridgeCredentials(accountId)
  if (!credentials) return undefined
  const stored = accountServices().getBridgeCertForMailAccount(accountId)
  const status = { pinned: stored?.sha256, pinnedAt: stored?.pinnedAt ?? undefined }
  try {
    return { ...status, current: (await probe(credentials)).sha256 }
  } catch (error) {
    return { ...status, error: errorMessage(error) }
  }
}

/**
 * Replaces the pin with the certificate that answers on the port at this moment, if it is the one
 * whose fingerprint the user confirmed.
 */
export async function trustCurrentBridgeCertificate(
  accountId: number,
  expectedSha256: unknown,
): Promise<BridgeTrustResult> {
  const credentials = localBridgeCredentials(accountId)
  if (!credentials) return { ok: false, reason: 'not-a-bridge-account' }
  let presented: BridgeCertificate
  try {
    presented = await probe(credentials)
  } catch {
    return { ok: false, reason: 'unreachable' }
  }
  if (presented.sha256 !== expectedSha256) {
    return { ok: false, reason: 'fingerprint-mismatch', current: presented.sha256 }
  }
  if (!accountServices().setBridgeCertForMailAccount(accountId, presented)) {
    return { ok: false, reason: 'not-stored' }
  }
  console.info(
    `[BridgeCertPin] Trusted a new Bridge certificate for account ${accountId}: ${presented.sha256}`,
  )
  return { ok: true, sha256: presented.sha256 }
}

function isLocalBridge(credentials: Partial<MailAccountCredentials>): boolean {
  return isLocalProtonBridge(credentials.provider, credentials.incoming_server)
}

function localBridgeCredentials(accountId: number): MailAccountCredentials | null {
  const credentials = accountServices().getStoredCredentialsForMailAccount(accountId)
  return credentials && isLocalBridge(credentials) ? credentials : null
}

function probe(credentials: Partial<MailAccountCredentials>): Promise<BridgeCertificate> {
  return probeBridgeCertificate({
    host: credentials.incoming_server ?? '',
    port: Number(credentials.incoming_port),
    secure: Boolean(credentials.incoming_secure),
    starttls: starttlsFromRow(credentials, 'incoming'),
  })
}
