/*
 * Lists the folders of a mail server from login settings alone. Tokens are renewed first, then
 * certificate trust is prepared, and only then does a short-lived client connect, list and close.
 * The steps share the credentials object, which the renewal changes in place, so the login uses
 * the new token.
 */
import { renewMicrosoftTokensForTest } from '#main/accounts/oauth/MicrosoftOAuthShared.ts'
import { closeWithGrace, logClientErrors } from '#main/connections/imapOwnedClient.ts'
import { loginOptions, newImapFlow } from '#main/connections/newImapFlow.ts'
import { ensureBridgeCertPinned } from '#main/connections/trust/BridgeCertPin.ts'
import { mailTrustAnchorsSettled } from '#main/connections/trust/MailTrustAnchors.ts'
import type { MailAccountCredentials } from '#main/foundation/records/MailAccountCredentials.ts'
import { Mailbox } from '#main/foundation/records/Mailbox.ts'
import { detectGmail } from '#main/localCopy/accounts/GmailAccount.ts'
import { storeRefreshedOAuthTokens } from '#main/localCopy/accounts/MailAccountCredentialsDAO.ts'
import { folderRoleOf } from '#main/localCopy/folders/MailboxDAO.ts'
import { listMailboxes } from '#main/localCopy/folders/MailboxListRoles.ts'

/**
 * The folders of a server for settings that may not be stored yet, over a connection of its own. Stores no folder;
 * a server that cannot be listed has none.
 */
export async function getAllMailboxesForCredentials(
  credentials: Partial<MailAccountCredentials>,
): Promise<Mailbox[]> {
  // A failure in any step ends as an empty array, so a caller cannot tell it from a server without
  // folders; only the log differs.
  try {
    await renewTokens(credentials)
    await ensureBridgeCertPinned(credentials)
    await mailTrustAnchorsSettled()
    const entries = await listWith(credentials)
    if (entries.length === 0) console.warn('could connect to account but cant find mailboxes')
    // Missing status counts become 0, and the index records the place in the server's list.
    return entries.map(
      (entry, index) =>
        new Mailbox(
          entry.path,
          entry.name,
          entry.delimiter,
          entry.flags,
          [],
          folderRoleOf(entry.specialUse),
          true,
          0,
          entry.status?.messages ?? 0,
          entry.status?.unseen ?? 0,
          entry.parentPath,
          entry.parent,
          index,
          null,
        ),
    )
  } catch (error) {
    console.error('getAllMailboxes: Error: ', error)
    return []
  }
}

/** The provider may have replaced the refresh token, which a stored account must not miss. */
async function renewTokens(credentials: Partial<MailAccountCredentials>): Promise<void> {
  // Both old tokens are read before the renewal, which overwrites them in the same object.
  const { mail_account_id: accountId, oauth_access_token: before, oauth_refresh_token: used } = credentials
  try {
    await renewMicrosoftTokensForTest(credentials)
    const { oauth_access_token: access_token, oauth_expiry, oauth_refresh_token } = credentials
    // Nothing is stored for settings without an account id, without an earlier refresh token, or
    // when the access token did not change.
    if (!accountId || !used || !access_token || access_token === before) return
    storeRefreshedOAuthTokens(accountId, used, {
      access_token,
      expires_at: oauth_expiry,
      refresh_token: oauth_refresh_token,
    })
  } catch {
    // The token in hand may still be good.
  }
}

/**
 * The client belongs to this call alone, so closing it disturbs no other connection of the
 * account.
 */
async function listWith(credentials: Partial<MailAccountCredentials>) {
  const client = newImapFlow({
    ...loginOptions(credentials),
    disableCompression: detectGmail(credentials),
    logger: false,
  })
  // Attached before connecting, since an `error` event without a listener throws in Node.
  logClientErrors(client, 'getAllMailboxes')
  try {
    await client.connect()
    // The `await` matters: without it `finally` would close the client while the listing is still
    // running.
    return await listMailboxes(client)
  } finally {
    // Also reached when connecting fails, so a half-open client is not left behind.
    await closeWithGrace(client)
  }
}
