import type { ConnectionTestResult } from '#main/accounts/channels.ts'
import { testImapConnectionVerbose } from '#main/accounts/ImapConnectionTest.ts'
import { errorMessage } from '#main/foundation/failures.ts'
import { maskName } from '#main/foundation/log/logRedaction.ts'
import { chunkArray } from '#main/foundation/mails/sequenceSets.ts'
import { withTimeout } from '#main/foundation/withTimeout.ts'
import { testSmtpConnection } from '#main/sending/smtpConnectionTest.ts'
import type { AccountTestRequest, AccountTestResult, ServerTestResult } from './channels.ts'
import { serverCredentials } from './importers/AccountImport.ts'
import type { ParsedServer } from './importModel.ts'
import { isUsableServer } from './mapping/accountPolicies.ts'

const SERVER_TEST_TIMEOUT_MS = 15_000
const ACCOUNTS_AT_ONCE = 4
const DETAIL_MAX = 200
const PROBES = { incoming: testImapConnectionVerbose, outgoing: testSmtpConnection }
/** How the SMTP client words a sign-in that failed. */
const SMTP_SIGN_IN_FAILED = /^(Invalid login|Missing credentials)/

/** Signs in to both servers of each account and leaves again; nothing is stored. */
export async function testMigrationAccounts(requests: AccountTestRequest[]): Promise<AccountTestResult[]> {
  const results: AccountTestResult[] = []
  for (const some of chunkArray(requests, ACCOUNTS_AT_ONCE))
    results.push(...(await Promise.all(some.map(testMigrationAccount))))
  return results
}

async function testMigrationAccount(request: AccountTestRequest): Promise<AccountTestResult> {
  const { id, email, password = '', outgoingPassword } = request
  const [incoming, outgoing] = await Promise.all([
    testServer('incoming', request.incoming, password),
    testServer('outgoing', request.outgoing, outgoingPassword || password),
  ])
  const told = (result: ServerTestResult) => (result.ok ? 'ok' : result.code)
  console.info(
    `[Migration] Connection test for ${maskName(email)}: imap=${told(incoming)} smtp=${told(outgoing)}`,
  )
  return { id, email, success: incoming.ok && outgoing.ok, incoming, outgoing }
}

async function testServer(
  side: keyof typeof PROBES,
  server: ParsedServer,
  password: string,
): Promise<ServerTestResult> {
  if (!isUsableServer(Object(server))) return { ok: false, code: 'no-server' }
  const probe = PROBES[side](serverCredentials(side, server, password)).then(classified, error =>
    failed(errorMessage(error)),
  )
  return withTimeout(probe, SERVER_TEST_TIMEOUT_MS, () => ({ ok: false, code: 'timeout' }) as const)
}

function classified(result: ConnectionTestResult): ServerTestResult {
  if (result.ok) return { ok: true }
  const { code, certificateNames, reason, error } = result
  if (code) return { ok: false, code, ...(certificateNames && { certificateNames }) }
  if (SMTP_SIGN_IN_FAILED.test(error)) return { ok: false, code: 'auth-failed' }
  return reason && reason !== 'connection-closed' ? { ok: false, code: reason } : failed(error)
}

function failed(words: string): ServerTestResult {
  const detail = words.replace(/\s+/g, ' ').trim()
  return {
    ok: false,
    code: 'failed',
    detail: detail.length > DETAIL_MAX ? `${detail.slice(0, DETAIL_MAX - 1)}…` : detail,
  }
}
