import { execFileSync } from 'node:child_process'
import { mkdtempSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { createOrUpdate } from '#main/accounts/saveCredentials.ts'
import { BackoffManager } from '#main/connections/BackoffManager.ts'
import { db } from '#main/database/sqliteDatabase.ts'
import { getStoredCredentialsForMailAccount } from '#main/localCopy/accounts/MailAccountCredentialsDAO.ts'
import type { SendRequest } from '#main/sending/sendRequest.ts'
import { processSentCopies } from '#main/sending/sentCopies/processSentCopies.ts'
import { app } from '#platform/app.ts'
import { startLineProxy } from './servers/lineProxy.ts'
import { startSmtpServer } from './servers/smtp.ts'
import { type MailWorld, until } from './syncedAccount.ts'

/** One pixel, as a picture in the text of a mail. */
export const PICTURE =
  'data:image/png;base64,iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNk+M9QDwADhgGAWjR9awAAAABJRU5ErkJggg=='

/** A synced account of the world with an SMTP server of its own; `line` stands between the two. */
export async function addSendingAccount(world: MailWorld, test: { after(close: () => unknown): void }) {
  const account = await world.addAccount()
  const smtp = await startSmtpServer({ users: { [account.user]: 'secret' }, withoutTls: true })
  const line = await startLineProxy(smtp.port)
  test.after(async () => {
    db.prepare('DELETE FROM outbox').run()
    await line.stop()
    await smtp.stop()
  })
  createOrUpdate({
    ...getStoredCredentialsForMailAccount(account.id),
    outgoing_server: line.host,
    outgoing_port: line.port,
    outgoing_secure: false,
    outgoing_starttls: false,
    outgoing_username: account.user,
    outgoing_password: 'secret',
  })
  await account.sync()
  const jobs = () =>
    db
      .prepare<[number], { status: string; last_error: string | null }>(
        'SELECT * FROM pending_sent_copies WHERE mail_account_id = ?',
      )
      .all(account.id)

  return {
    ...account,
    smtp,
    line,
    jobs,
    mail: (fields: Partial<SendRequest> = {}): SendRequest => ({
      mail_account_id: account.id,
      from: account.user,
      to: ['bob@example.org'],
      subject: 'Hello',
      mail_body: '<p>Hello</p>',
      ...fields,
    }),
    /** Works off all that follows the sends so far. */
    settled: () =>
      until(async () => {
        BackoffManager.clearBackoff(account.id)
        await processSentCopies()
        return jobs().length === 0
      }),
  }
}

/** A file of the user's, in a folder of its own that goes with the profile. */
export function userFile(name: string, content: string): string {
  const file = join(mkdtempSync(join(app.getPath('userData'), 'user-')), name)
  writeFileSync(file, content)
  return file
}

interface ReadMail {
  /** Decoded, by lower-case name. */
  headers: Record<string, string | undefined>
  defects: string[]
  /** Every part in order, containers too. */
  parts: {
    type: string
    filename: string | null
    /** Also of a file, for programs that do not know the other one. */
    name: string | null
    cid: string | null
    disposition: string | null
    text: string
  }[]
}

/**
 * Beside its form by the standard, the name of a file stands as an encoded word in quotes, for programs that know no
 * other; the parser takes that for a defect.
 */
const READER = `
import email, email.policy, json, sys
message = email.message_from_bytes(sys.stdin.buffer.read(), policy=email.policy.default)
parts = list(message.walk())
print(json.dumps({
  'headers': {name.lower(): str(value) for name, value in message.items()},
  'defects': [repr(d) for p in parts for d in [*p.defects, *(d for v in p.values() for d in v.defects)] if 'encoded' not in repr(d)],
  'parts': [{'type': p.get_content_type(), 'filename': p.get_filename(), 'name': p.get_param('name'), 'cid': p['content-id'],
    'disposition': p.get_content_disposition(),
    'text': (p.get_payload(decode=True) or b'').decode('utf-8', 'replace')} for p in parts],
}))`

/** What a parser that shares no code with the app makes of a message. */
export function readWithPython(raw: Buffer): ReadMail {
  return JSON.parse(execFileSync('/usr/bin/python3', ['-c', READER], { input: raw }).toString())
}

/** The messages of a folder on the server. */
export async function sourcesOnServer(
  account: Pick<Awaited<ReturnType<MailWorld['addAccount']>>, 'other'>,
  path: string,
): Promise<Buffer[]> {
  const imap = await account.other(path)
  const messages =
    imap.mailbox && imap.mailbox.exists > 0 ? await imap.fetchAll('1:*', { source: true, flags: true }) : []
  return messages.filter(({ flags }) => !flags?.has('\\Deleted')).map(({ source }) => source!)
}
