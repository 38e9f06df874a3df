import { microsoftProviderForEmail } from '#main/accounts/shared/microsoftMailProviders.ts'
import type { Connection } from '#main/database/connection.ts'
import { canonicalMailProvider } from '#main/localCopy/accounts/GmailAccount.ts'
import { migrationLog, repairRows, tryStep } from '#main/schema/migrationLog.ts'

const PROVIDER = `lower(trim(ifnull(provider, '')))`

/** Every start puts right the credentials that earlier versions and imports wrote in another form. */
export function repairCredentials(db: Connection): void {
  repairRows(
    'Failed to rewrite Proton Bridge localhost hosts',
    () => {
      // The bridge listens on the IPv4 loopback only, and "localhost" may resolve to the other one.
      const [incoming, outgoing] = ['incoming_server', 'outgoing_server'].map(column =>
        db.prepare(`
          UPDATE mail_account_credentials SET ${column} = '127.0.0.1'
          WHERE ${PROVIDER} = 'protonmail' AND lower(trim(${column})) IN ('localhost', 'localhost.')
        `),
      )
      return incoming!.run().changes + outgoing!.run().changes
    },
    count => `Rewrote ${count} Proton Bridge host value(s) from localhost to 127.0.0.1`,
  )
  repairRows(
    'Failed to unify the providers of Gmail accounts',
    // An account on Gmail's servers is a Gmail account however it was set up.
    () =>
      renameProviders(db, `${PROVIDER} != 'gmail'`, ({ provider, incoming_server }) =>
        canonicalMailProvider(provider ?? '', incoming_server),
      ),
    count => `Stored ${count} Gmail account(s) with provider 'gmail'`,
  )
  repairRows(
    'Failed to unify the providers of Microsoft accounts',
    // Imports stored 'microsoft', but personal accounts sign in elsewhere than those of an organisation.
    () =>
      renameProviders(db, `${PROVIDER} = 'microsoft'`, ({ email_address }) =>
        microsoftProviderForEmail(email_address ?? ''),
      ),
    count => `Stored ${count} imported Microsoft account(s) with the provider of the account wizard`,
  )
  repairRows(
    'Failed to remove duplicate credentials rows',
    () => keepNewestOfAccount(db),
    count => `Removed ${count} duplicate credentials row(s), keeping the newest per account`,
  )
}

interface ServerSettings {
  id: number
  provider: string | null
  email_address: string | null
  incoming_server: string | null
}

/** Returns the number of rows whose provider changed. */
function renameProviders(
  db: Connection,
  condition: string,
  providerOf: (settings: ServerSettings) => string,
): number {
  const rows = db
    .prepare<[], ServerSettings>(`
      SELECT id, provider, email_address, incoming_server FROM mail_account_credentials WHERE ${condition}
    `)
    .all()
  const renamed = rows.filter(row => providerOf(row) !== (row.provider ?? ''))
  const update = db.prepare('UPDATE mail_account_credentials SET provider = ? WHERE id = ?')
  for (const row of renamed) update.run(providerOf(row), row.id)
  return renamed.length
}

/** The newest row is the one that was read and written all along. */
function keepNewestOfAccount(db: Connection): number {
  const remove = db.prepare(`
    DELETE FROM mail_account_credentials WHERE mail_account_id IS NOT NULL AND id NOT IN (
      SELECT MAX(id) FROM mail_account_credentials GROUP BY mail_account_id
    )
  `)
  const { changes } = remove.run()
  db.exec(`
    CREATE UNIQUE INDEX IF NOT EXISTS idx_mail_account_credentials_account
    ON mail_account_credentials (mail_account_id)
  `)
  return changes
}

/**
 * Gives the Local Folders account its type back, which saving the account settings used to overwrite. Such an
 * account has no address, no credentials and no mail with a uid.
 */
export function repairLocalAccountType(db: Connection): void {
  tryStep('Failed to restore the type of Local Folders accounts', () => {
    const restored = db
      .prepare(`
        UPDATE mail_accounts SET account_type = 'local'
        WHERE ifnull(account_type, 'imap') = 'imap' AND trim(ifnull(email_address, '')) = ''
          AND NOT EXISTS (SELECT 1 FROM mail_account_credentials WHERE mail_account_id = mail_accounts.id)
          AND NOT EXISTS (SELECT 1 FROM mails WHERE mail_account_id = mail_accounts.id AND uid IS NOT NULL)
        RETURNING id
      `)
      .pluck()
      .all()
    if (restored.length === 0) return
    migrationLog.info(
      `Restored the type of ${restored.length} Local Folders account(s) ` +
        `the account settings had made IMAP accounts: ${restored.join(', ')}`,
    )
    const local = db
      .prepare("SELECT id FROM mail_accounts WHERE account_type = 'local' ORDER BY id")
      .pluck()
      .all()
    if (local.length > 1) {
      migrationLog.warn(
        `There are ${local.length} Local Folders accounts (${local.join(', ')}); ` +
          'they are kept as they are, new folders go to the first',
      )
    }
  })
}
