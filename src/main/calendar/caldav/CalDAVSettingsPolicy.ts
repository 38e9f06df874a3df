import { textOf } from '#main/connections/errorFields.ts'
import { recordsOf } from '#main/foundation/isRecord.ts'
import { getConfig } from '#main/integrations/configs.ts'
import { type EntryListRule, isBlank } from '#main/integrations/entryLists.ts'
import type { CalDAVAccount, CalDAVAccountView, CalDAVCalendar, CalDAVCredentials } from '../channels.ts'

/**
 * A page never sees a password, and cannot have one sent to another server: the stored password
 * and calendars count only while an account names the same server, user and method.
 */

export const CALDAV_ACCOUNT_RULE: EntryListRule = {
  key: 'accounts',
  checks: ({ name, serverUrl, username, password }) => ({
    name: isBlank(name),
    serverUrl: isBlank(serverUrl),
    username: isBlank(username),
    password: !password,
  }),
}

/** By account id, for the save that follows a discovery. */
const discovered = new Map<string, { identity: string; calendars: CalDAVCalendar[] }>()

export function calDAVAccounts(config = getConfig('caldav')): CalDAVAccount[] {
  const { accounts = [] } = config.settings
  return accounts.map(account => ({ ...account, calendars: account.calendars ?? [] }))
}

export function visibleAccounts(): CalDAVAccountView[] {
  return calDAVAccounts().map(({ password, ...account }) => ({ ...account, hasPassword: Boolean(password) }))
}

/** The credentials in a page's form, where an empty password stands for the stored one. */
export function credentialsOf(form: Record<string, unknown>): CalDAVCredentials {
  const typed: CalDAVCredentials = {
    serverUrl: textOf(form.serverUrl),
    username: textOf(form.username),
    password: textOf(form.password),
    authMethod: form.authMethod === 'bearer' ? 'bearer' : 'basic',
  }
  return { ...typed, password: typed.password || (sameStoredAccount(form.id, typed)?.password ?? '') }
}

export function rememberDiscoveredCalendars(
  id: string,
  credentials: CalDAVCredentials,
  calendars: CalDAVCalendar[],
): void {
  discovered.set(id, { identity: identityKey(credentials), calendars })
}

/** The calendars that a page sends are never taken: their addresses would get the password. */
export function mergeCalDAVAccounts(sent: unknown[]): CalDAVAccount[] {
  return recordsOf(sent).flatMap(form => {
    const id = textOf(form.id)
    if (!id) return []
    const credentials = credentialsOf(form)
    const found = discovered.get(id)
    const source = found?.identity === identityKey(credentials) ? found : sameStoredAccount(id, credentials)
    const calendars = source?.calendars ?? []
    return {
      id,
      name: textOf(form.name),
      ...credentials,
      calendars,
      defaultCalendarId: calendars.find(calendar => calendar.id === form.defaultCalendarId)?.id,
      autoAddInvitations: form.autoAddInvitations === true,
    }
  })
}

function sameStoredAccount(id: unknown, credentials: CalDAVCredentials): CalDAVAccount | undefined {
  return calDAVAccounts().find(
    account => account.id === id && identityKey(account) === identityKey(credentials),
  )
}

function identityKey({ serverUrl, username, authMethod }: CalDAVCredentials): string {
  const url = URL.parse(serverUrl.trim())
  const server = url ? `${url.protocol}//${url.host}${url.pathname}${url.search}` : serverUrl.trim()
  return JSON.stringify([server, username.trim(), authMethod === 'bearer'])
}
