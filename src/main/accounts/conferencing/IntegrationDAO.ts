/*
 * Reads and writes the table of meeting accounts and answers the page requests that list, change
 * and delete them or choose a default. Integrations are read through opened, which unseals the
 * tokens, and written through columnsOf, which seals them; toConferencingSummary removes them
 * before a record goes to a page. The default flag is moved inside transactions, because taking it
 * from one row and giving it to another are separate statements. The request handlers broadcast a
 * change after a successful write, while the exported functions leave that to their callers.
 */
import { openSecret, sealSecret } from '#main/database/encryption/sealedSecrets.ts'
import { db } from '#main/database/sqliteDatabase.ts'
import { Integration } from '#main/foundation/records/Integration.ts'
import type { Handlers } from '#main/runtime/requests.ts'
import { broadcast } from '#main/runtime/windowEvents.ts'
import type { ConferencingSummary } from '../channels.ts'

/**
 * The Teams and Zoom accounts with which meetings are created. Each provider that has any has exactly
 * one default. Tokens are sealed in the table, open in the records, and never on a page.
 */

type ProviderAccount = Pick<Integration, 'provider' | 'display_name'> & Partial<Integration>

const VALID_PROVIDERS = ['teams', 'zoom']

const INSERT = `
  INSERT INTO conferencing_integrations (
    provider, display_name, account_email, account_id, tenant_id, oauth_access_token, oauth_refresh_token,
    oauth_expiry, oauth_scopes, linked_mail_account_id, is_provider_default, created_at, updated_at
  ) VALUES (
    @provider, @display_name, @account_email, @account_id, @tenant_id, @oauth_access_token,
    @oauth_refresh_token, @oauth_expiry, @oauth_scopes, @linked_mail_account_id, @is_provider_default, @now, @now
  )
  RETURNING *`

// Neither the provider nor the default is a matter of the single account.
const UPDATE = `
  UPDATE conferencing_integrations SET
    display_name = @display_name, account_email = @account_email, account_id = @account_id,
    tenant_id = @tenant_id, oauth_access_token = @oauth_access_token,
    oauth_refresh_token = @oauth_refresh_token, oauth_expiry = @oauth_expiry, oauth_scopes = @oauth_scopes,
    linked_mail_account_id = @linked_mail_account_id, updated_at = @now
  WHERE id = @id
  RETURNING *`

export const conferencingRequests = {
  'conferencing:list': () => findAll().map(toConferencingSummary),
  'conferencing:update': (_event, { id, patch }) => announced(update(Number(id), rendererPatch(patch))),
  'conferencing:delete': (_event, { id }) => {
    const isDeleted = deleteById(Number(id))
    if (isDeleted) broadcast('conferencing:changed')
    return isDeleted
  },
  'conferencing:set-default': (_event, { id }) => announced(setProviderDefault(Number(id))),
} satisfies Handlers

/**
 * Shared end of the handlers that return an entry: an unknown id gives undefined and no broadcast.
 */
function announced(integration: Integration | undefined): ConferencingSummary | undefined {
  if (!integration) return undefined
  broadcast('conferencing:changed')
  return toConferencingSummary(integration)
}

export function toConferencingSummary(integration: Integration): ConferencingSummary {
  const {
    oauth_access_token,
    oauth_refresh_token: _refreshToken,
    oauth_scopes: _scopes,
    ...rest
  } = integration
  // "connected" says only that an access token is present; whether it has expired is not looked
  // at.
  return { ...rest, connected: Boolean(oauth_access_token) } as ConferencingSummary
}

/** What a page may change: the name, and the mail account that it goes with. */
function rendererPatch(patch: unknown): Partial<Integration> {
  // Object() turns null or undefined into an empty object, so a missing patch changes nothing
  // instead of throwing.
  const { display_name, linked_mail_account_id: link } = Object(patch) as Record<string, unknown>
  // A field of the wrong type is left out altogether, so update keeps the stored value. A null
  // link is let through, since that is how a page unlinks the mail account.
  return {
    ...(typeof display_name === 'string' && { display_name }),
    ...((link === null || Number.isInteger(link)) && { linked_mail_account_id: link as number | null }),
  }
}

export function findAll(): Integration[] {
  return db
    .prepare<[], object>(
      'SELECT * FROM conferencing_integrations ORDER BY provider, is_provider_default DESC, id',
    )
    .all()
    .map(opened)
}

export function findIntegration(id: number): Integration | undefined {
  const row = db.prepare<[number], object>('SELECT * FROM conferencing_integrations WHERE id = ?').get(id)
  return row && opened(row)
}

export function findByProviderAccount(provider: string, accountId: string): Integration | undefined {
  assertProvider(provider)
  const row = db
    .prepare<[string, string], object>(
      'SELECT * FROM conferencing_integrations WHERE provider = ? AND account_id = ?',
    )
    .get(provider, accountId)
  return row && opened(row)
}

/** The mail account that a meeting account goes with; null when two share the address, for the user to pick. */
export function findMailAccountIdByEmail(email: string | null | undefined): number | null {
  if (!email) return null
  // Two rows are enough to see that an address is not unique, hence the limit. An account without
  // a type counts as IMAP, and local ones are left out.
  const accountIds = db
    .prepare<[string], number>(`
      SELECT id FROM mail_accounts
      WHERE ifnull(account_type, 'imap') <> 'local' AND lower(email_address) = lower(?) ORDER BY id LIMIT 2
    `)
    .pluck()
    .all(email)
  return accountIds.length === 1 ? accountIds[0]! : null
}

/** The first account of a provider becomes its default. */
export function create(integration: ProviderAccount): Integration {
  assertProvider(integration.provider)
  // The check, the clearing and the insert form one transaction: if the insert fails, the former
  // default gets its flag back.
  return db.transaction(() => {
    const isFirst = !db
      .prepare('SELECT 1 FROM conferencing_integrations WHERE provider = ?')
      .get(integration.provider)
    // The first entry becomes the default even when the caller asks for false; a later one only on
    // request.
    const isDefault = isFirst || Boolean(integration.is_provider_default)
    if (isDefault) clearDefaults(integration.provider)
    return opened(
      db.prepare(INSERT).get({ ...columnsOf(integration), is_provider_default: isDefault ? 1 : 0 }) as object,
    )
  })()
}

export function update(id: number, patch: Partial<Integration>): Integration | undefined {
  // With its tokens sealed: one that does not open now, as while the keyring is away, stays as it is.
  const sealed = db.prepare<[number], object>('SELECT * FROM conferencing_integrations WHERE id = ?').get(id)
  if (!sealed) return undefined
  // Read without opened, so the tokens are still sealed when columnsOf hands them to sealSecret.
  // This relies on sealSecret leaving sealed text as it is.
  const stored = Integration.fromDbRow(sealed)
  // A key left out of the patch keeps its stored value, but one present as undefined overrides it
  // and columnsOf then writes null. Only display_name is protected from that.
  const merged = { ...stored, ...patch, display_name: patch.display_name ?? stored.display_name }
  const row = db.prepare(UPDATE).get({ ...columnsOf(merged), id })
  return opened(row as object)
}

export function setProviderDefault(id: number): Integration | undefined {
  const stored = findIntegration(id)
  if (!stored) return undefined
  db.transaction(() => {
    clearDefaults(stored.provider)
    makeDefault(id)
  })()
  // Read again because the record fetched above still has the old flag and updated_at.
  return findIntegration(id)
}

/** The default passes to the provider's oldest account. */
export function deleteById(id: number): boolean {
  // Fetched before the delete, since the provider and the default flag are needed once the row is
  // gone.
  const stored = findIntegration(id)
  if (!stored) return false
  try {
    db.transaction(() => {
      db.prepare('DELETE FROM conferencing_integrations WHERE id = ?').run(id)
      if (!stored.is_provider_default) return
      // min(id) returns a row even when nothing is left, holding null; the check below then leaves
      // the provider without a default.
      const next = db
        .prepare<[string], number | null>('SELECT min(id) FROM conferencing_integrations WHERE provider = ?')
        .pluck()
        .get(stored.provider)
      if (next) makeDefault(next)
    })()
    return true
  } catch (error) {
    // The transaction has been rolled back here, so the entry and its default flag are still
    // there. The caller gets the same false as for an unknown id.
    console.error(`IntegrationDAO.deleteById(${id}) failed:`, error)
    return false
  }
}

/** After the system clock was set back: expiries were written on the old clock. */
export function pullConferencingTokenExpiriesBack(stepBackMs: number): void {
  try {
    // With a step of 60 minutes an expiry 90 minutes ahead moves to 30, and one 40 minutes ahead
    // stops at now. Past and null expiries fail the WHERE and stay.
    db.prepare(`
      UPDATE conferencing_integrations SET oauth_expiry = max(@now, oauth_expiry - @stepBackMs)
      WHERE oauth_expiry > @now
    `).run({ now: Date.now(), stepBackMs })
  } catch (error) {
    console.error('[integrations] pulling token expiries back after a clock change failed:', error)
  }
}

/**
 * Touches only rows that carry the flag, so the others keep their updated_at. Call it in the same
 * transaction as the step that sets the new default.
 */
function clearDefaults(provider: string): void {
  db.prepare(`
    UPDATE conferencing_integrations SET is_provider_default = 0, updated_at = ?
    WHERE provider = ? AND is_provider_default <> 0
  `).run(Date.now(), provider)
}

/**
 * Does not clear an earlier default; the caller must have cleared or deleted that one first, or
 * the provider ends up with two.
 */
function makeDefault(id: number): void {
  const update = db.prepare(
    'UPDATE conferencing_integrations SET is_provider_default = 1, updated_at = ? WHERE id = ?',
  )
  update.run(Date.now(), id)
}

function assertProvider(provider: string): void {
  if (!VALID_PROVIDERS.includes(provider)) throw new Error(`Invalid conferencing provider: ${provider}`)
}

/**
 * Turns a row into a record with readable tokens. An empty or null token skips openSecret and
 * stays as it is.
 */
function opened(row: object): Integration {
  const integration = Integration.fromDbRow(row)
  integration.oauth_access_token =
    integration.oauth_access_token && openSecret(integration.oauth_access_token)
  integration.oauth_refresh_token =
    integration.oauth_refresh_token && openSecret(integration.oauth_refresh_token)
  return integration
}

/**
 * Supplies the named parameters for both INSERT and UPDATE, with null for whatever is missing. The
 * default flag is not among them: create adds it, and update cannot change it.
 */
function columnsOf(integration: ProviderAccount): Record<string, unknown> {
  return {
    provider: integration.provider,
    display_name: integration.display_name,
    account_email: integration.account_email ?? null,
    account_id: integration.account_id ?? null,
    tenant_id: integration.tenant_id ?? null,
    oauth_access_token: sealSecret(integration.oauth_access_token ?? '') || null,
    oauth_refresh_token: sealSecret(integration.oauth_refresh_token ?? '') || null,
    oauth_expiry: integration.oauth_expiry ?? null,
    oauth_scopes: integration.oauth_scopes ?? null,
    linked_mail_account_id: integration.linked_mail_account_id ?? null,
    now: Date.now(),
  }
}
