import { microsoftProviderForEmail } from '#main/accounts/shared/microsoftMailProviders.ts'
import type { Connection } from '#main/database/connection.ts'
import { changesOf } from '#main/database/schemaProbes.ts'
import { canonicalMailProvider } from '#main/localCopy/accounts/GmailAccount.ts'
import type { MigrationLog } from '#main/schema/migrationLog.ts'
import { countRepaired } from '../countRepaired.ts'

// Every start puts right the accounts and credentials that earlier versions and imports wrote in another form.

const PROVIDER = `lower(trim(ifnull(provider, '')))`

/** The bridge listens on the IPv4 loopback only, and "localhost" may resolve to the other one. */
export function rewriteProtonBridgeLocalhost(db: Connection, log: MigrationLog = {}): number {
  return countRepaired(log, 'Failed to rewrite Proton Bridge localhost hosts', () => {
    let rewritten = 0
    for (const column of ['incoming_server', 'outgoing_server']) {
      const update = db.prepare(`
        UPDATE mail_account_credentials SET ${column} = '127.0.0.1'
        WHERE ${PROVIDER} = 'protonmail' AND lower(trim(${column})) IN ('localhost', 'localhost.')
      `)
      rewritten += changesOf(update.run())
    }
    if (rewritten > 0)
      log.info?.(`Rewrote ${rewritten} Proton Bridge host value(s) from localhost to 127.0.0.1`)
    return rewritten
  })
}

/** An account on Gmail's servers is a Gmail account however it was set up. */
export function unifyGmailProviders(db: Connection, log: MigrationLog = {}): number {
  return countRepaired(log, 'Failed to unify the providers of Gmail accounts', () => {
    const unified = renameProviders(db, `${PROVIDER} != 'gmail'`, ({ provider, incoming_server }) =>
      canonicalMailProvider(provider ?? '', incoming_server),
    )
    if (unified > 0) log.info?.(`Stored ${unified} Gmail account(s) with provider 'gmail'`)
    return unified
  })
}

/** Imports stored 'microsoft', but personal accounts sign in elsewhere than those of an organisation. */
export function unifyMicrosoftProviders(db: Connection, log: MigrationLog = {}): number {
  return countRepaired(log, 'Failed to unify the providers of Microsoft accounts', () => {
    const unified = renameProviders(db, `${PROVIDER} = 'microsoft'`, ({ email_address }) =>
      microsoftProviderForEmail(email_address ?? ''),
    )
    if (unified > 0) {
      log.info?.(`Stored ${unified} imported Microsoft account(s) with the provider of the account wizard`)
    }
    return unified
  })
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
    .prepare(`
      SELECT id, provider, email_address, incoming_server FROM mail_account_credentials WHERE ${condition}
    `)
    .all() as ServerSettings[]
  const update = db.prepare('UPDATE mail_account_credentials SET provider = ? WHERE id = ?')
  let renamed = 0
  for (const row of rows) {
    const provider = providerOf(row)
    if (provider !== (row.provider ?? '')) renamed += changesOf(update.run(provider, row.id))
  }
  return renamed
}

/** One row for each account: the newest, which is the one that was read and written all along. */
export function dedupeCredentialsPerAccount(db: Connection, log: MigrationLog = {}): number {
  return countRepaired(log, 'Failed to remove duplicate credentials rows', () => {
    const remove = db.prepare(`
      DELETE FROM mail_account_credentials WHERE mail_account_id IS NOT NULL AND id NOT IN (
        SELECT MAX(id) FROM mail_account_credentials GROUP BY mail_account_id
      )
    `)
    const removed = changesOf(remove.run())
    if (removed > 0)
      log.info?.(`Removed ${removed} duplicate credentials row(s), keeping the newest per account`)
    db.exec(`
      CREATE UNIQUE INDEX IF NOT EXISTS idx_mail_account_credentials_account
      ON mail_account_credentials (mail_account_id)
    `)
    return removed
  })
}

/**
 * Gives the Local Folders account its type back, which saving the account settings used to overwrite. Such an
 * account has no address, no credentials and no mail with a uid.
 */
export function repairLocalAccountType(db: Connection, log: MigrationLog = {}): number {
  return countRepaired(log, 'Failed to restore the type of Local Folders accounts', () => {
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
    if (restored.length === 0) return 0
    log.info?.(
      `Restored the type of ${restored.length} Local Folders account(s) ` +
        `the account settings had made IMAP accounts: ${restored.join(', ')}`,
    )
    const local = db
      .prepare("SELECT id FROM mail_accounts WHERE account_type = 'local' ORDER BY id")
      .pluck()
      .all()
    if (local.length > 1) {
      log.warn?.(
        `There are ${local.length} Local Folders accounts (${local.join(', ')}); ` +
          'they are kept as they are, new folders go to the first',
      )
    }
    return restored.length
  })
}
