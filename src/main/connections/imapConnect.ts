import type { Socket } from 'node:net'
import type { ImapFlow } from 'imapflow'
import type { MailAccountCredentials } from '#main/foundation/records/MailAccountCredentials.ts'
import { imapGate, noteSignedIn, type SignInPause } from './AccountSignInGate.ts'
import {
  describeImapError,
  isAuthenticationFailedError,
  isCredentialRejection,
  isImapConnectionClosed,
} from './imapErrors.ts'
import { closeQuietly } from './imapOwnedClient.ts'
import { followWay } from './lostWays.ts'
import { networkMonitor } from './NetworkMonitor.ts'
import { staleTokenError } from './staleTokens.ts'

/**
 * Has the client's connect ask the sign-in gate first and tell it the outcome, and settle even
 * when the client is closed meanwhile.
 */
export function guardConnect(client: ImapFlow, accountId: number, credentials: MailAccountCredentials): void {
  const connect = client.connect.bind(client)
  client.connect = async () => {
    const pause = imapGate.beginAttempt(accountId)
    if (pause) throw signInPausedError(accountId, pause)
    try {
      await settleConnectOnClose(client, connect())
    } catch (error) {
      if (isCredentialRejection(error)) {
        const stale = staleTokenError(credentials, error)
        if (stale) throw stale
        imapGate.noteRejected(accountId, credentials, 'auth-rejected', describeImapError(error))
      } else if (networkMonitor.isOnline && !isAuthenticationFailedError(error))
        void networkMonitor.lookCloser()
      throw error
    }
    noteSignedIn(accountId)
    followWay((client as unknown as { socket: Socket }).socket)
  }
}

/**
 * Settles with the connect or with the client's close, whichever comes first. A connect that
 * succeeds on a connection which the server already ended has failed: every command on it would
 * answer with nothing.
 */
function settleConnectOnClose(client: ImapFlow, connecting: Promise<void>): Promise<void> {
  return new Promise((resolve, reject) => {
    client.on('close', () => reject(closedWhileConnectingError(client.byeReason)))
    connecting.then(() => {
      if (!isImapConnectionClosed(client)) {
        resolve()
        return
      }
      closeQuietly(client)
      reject(closedWhileConnectingError(client.byeReason))
    }, reject)
  })
}

/** The error of a connect that was not even dialled. It counts as a refused login everywhere. */
function signInPausedError(accountId: number, { cause, detail }: SignInPause): Error {
  return Object.assign(new Error(`imap sign-in paused for account ${accountId} (${cause})`), {
    authenticationFailed: true,
    signInGateCause: cause,
    ...(detail && { responseText: detail }),
  })
}

/** `reason` holds the server's BYE, which tells a connection limit from a lost line. */
function closedWhileConnectingError(byeReason: unknown): Error {
  const reason = typeof byeReason === 'string' ? byeReason.trim() : ''
  return Object.assign(new Error('Connection closed while connecting'), {
    code: 'NoConnection',
    ...(reason && { reason }),
  })
}
