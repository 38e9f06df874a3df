import { isFirstRunPending } from '#main/database/encryption/databaseKey.ts'
import { db } from '#main/database/sqliteDatabase.ts'
import { APP_MAILBOX_ID } from '#main/foundation/mailboxIds.ts'
import { settings } from '#main/foundation/settings.ts'
import { t } from '#main/i18n/mainI18n.ts'
import { escapeHtml } from '#main/mime/shared/PlainTextToHtml.ts'
import { mailBodySearchText } from '#main/mime/text/mailSearchText.ts'
import { app } from '#platform/app.ts'
import type { ChangelogEntry } from '../channels.ts'
import { changelogTextRuns } from '../shared/changelogText.ts'
import { getChangesSinceVersion } from './ChangelogParser.ts'

const LAST_SEEN_KEY = 'lastSeenChangelogVersion'
const MAIL_DOMAIN = 'pendravell.invalid'
const SENDER = { name: 'Pendravell Team', address: `updates@${MAIL_DOMAIN}` }
const CODE_STYLE =
  'font-family: monospace; font-size: 90%; padding: 1px 4px; border-radius: 3px; background: #8882'
const NO_DETAILS = 'This version includes various improvements and bug fixes.'

const INSERT_MAIL = `
  INSERT INTO mails (id, message_id, uid, subject, date, mail_from, mail_sender, mail_to, mail_cc, mail_bcc,
    mail_replyto, flags, mail_body, body_search_text, mail_preview, thread_id, mailbox_id, mail_account_id,
    is_system_message, is_contact_synced)
  VALUES (@messageId, @messageId, 0, @subject, @now, @from, @sender, '[]', '[]', '[]',
    '[]', '[]', @body, @searchText, @preview, @threadId, '${APP_MAILBOX_ID}', 0, 1, 1)`
const INSERT_THREAD = `
  INSERT INTO threads (thread_id, root_uid, number_of_mails, created_at, updated_at, mail_account_id)
  SELECT @threadId, 0, 1, @now, @now, 0 WHERE NOT EXISTS (SELECT 1 FROM threads WHERE thread_id = @threadId)`

/**
 * After an update, writes one mail that tells what is new. A new installation gets none, also when it
 * is updated before its first run is over: the database has to be empty to be encrypted then. After a
 * throw the next start tries again.
 */
export function checkAndInsertChangelogMail(version = app.version): boolean {
  const lastSeen = settings().get(LAST_SEEN_KEY)
  const isKnown = typeof lastSeen === 'string' && lastSeen !== ''
  if (isKnown && compareVersions(version, lastSeen) <= 0) return false
  const isNew = !isKnown || isFirstRunPending()
  const isInserted = !isNew && insertChangelogSystemMail(version, getChangesSinceVersion(lastSeen))
  settings().set(LAST_SEEN_KEY, version)
  if (isInserted) console.info(`Inserted changelog system mail for v${version}`)
  return isInserted
}

function compareVersions(a: string, b: string): number {
  const [ours, theirs] = [a, b].map(version =>
    version.split('.').map(part => Number.parseInt(part, 10) || 0),
  ) as [number[], number[]]
  for (let at = 0; at < Math.max(ours.length, theirs.length); at++) {
    const difference = (ours[at] ?? 0) - (theirs[at] ?? 0)
    if (difference !== 0) return Math.sign(difference)
  }
  return 0
}

function insertChangelogSystemMail(version: string, changes: ChangelogEntry[]): boolean {
  const threadId = `system-changelog-${version}`
  if (db.prepare('SELECT 1 FROM mails WHERE thread_id = ? AND is_system_message = 1').get(threadId))
    return false
  const now = Date.now()
  const body = mailBody(version, changes)
  db.prepare(INSERT_MAIL).run({
    messageId: `<changelog-${version}-${now}@${MAIL_DOMAIN}>`,
    subject: `🎉 Pendravell v${version} - What's New`,
    now,
    from: JSON.stringify([SENDER]),
    sender: JSON.stringify(SENDER),
    body,
    searchText: mailBodySearchText(body),
    preview: preview(version, changes[0]),
    threadId,
  })
  db.prepare(INSERT_THREAD).run({ threadId, now })
  return true
}

function mailBody(version: string, changes: ChangelogEntry[]): string {
  const news =
    changes.length === 0
      ? `<h1>Welcome to Pendravell v${version}!</h1><p>Thank you for updating Pendravell. ${NO_DETAILS}</p>`
      : `<h1>Pendravell v${version} is here!</h1><p>Here's what's new in this update:</p>
         <div style="padding: 4px 20px; border-radius: 8px; background: #8881">${changes.map(entryHtml).join('<hr>')}</div>`
  return `<div style="max-width: 600px; margin: 0 auto">${news}
    <p>You can view the full changelog anytime via <strong>${escapeHtml(`${t('menu.help.title')} → ${t('menu.help.changelog')}`)}</strong> in the menu.</p>
    <hr><p>Best regards,<br>The Pendravell Team</p></div>`
}

type ListItem = string | { text: string; subItems: ListItem[] }

function entryHtml({ version, date, sections }: ChangelogEntry): string {
  const parts = sections.map(
    ({ emoji, title, items }) =>
      `<div class="changelog-section"><h3>${escapeHtml(`${emoji} ${title}`)}</h3>${listHtml(items)}</div>`,
  )
  const dateLine = date && `<p class="changelog-date">${escapeHtml(date)}</p>`
  return `<div class="changelog-entry"><h2 class="changelog-version">v${escapeHtml(version)}</h2>${dateLine}${parts.join('')}</div>`
}

function listHtml(items: ListItem[]): string {
  const lines = items.map(item =>
    typeof item === 'string' ? lineHtml(item) : lineHtml(item.text) + listHtml(item.subItems),
  )
  return lines.length > 0 ? `<ul><li>${lines.join('</li><li>')}</li></ul>` : ''
}

function lineHtml(line: string): string {
  return changelogTextRuns(line)
    .map(({ text, isCode, isBold }) => {
      const html = isCode ? `<code style="${CODE_STYLE}">${escapeHtml(text)}</code>` : escapeHtml(text)
      return isBold ? `<strong>${html}</strong>` : html
    })
    .join('')
}

function preview(version: string, newest: ChangelogEntry | undefined): string {
  if (!newest) return `Welcome to Pendravell v${version}! ${NO_DETAILS}`
  const texts: string[] = []
  for (const { items } of newest.sections) {
    if (texts.length < 3) texts.push(...items.slice(0, 2).map(({ text }) => text.replaceAll('**', '')))
  }
  return `What's new in v${version}: ${texts.join(', ')}...`
}
