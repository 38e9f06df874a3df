/*
 * Writes a small Thunderbird profile to disk: the profile index, preferences, message filters and
 * one local mail folder. The constants depend on each other: the directories named in the
 * preferences are where the filter and mail files go, and the tag key $label1 recurs in
 * preferences, filters and mail. Changing a server directory or that key in one place breaks the
 * link to the others.
 */
import { mkdirSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'

const PREFS = {
  'mail.accountmanager.accounts': 'account1,account2',
  'mail.accountmanager.localfoldersserver': 'server2',
  'mail.account.account1.server': 'server1',
  'mail.account.account1.identities': 'id1,id2',
  'mail.account.account2.server': 'server2',
  'mail.server.server1.type': 'imap',
  'mail.server.server1.hostname': 'imap.example.test',
  'mail.server.server1.socketType': 3,
  'mail.server.server1.userName': 'alice@example.test',
  'mail.server.server1.directory-rel': '[ProfD]ImapMail/imap.example.test',
  'mail.server.server2.type': 'none',
  'mail.server.server2.hostname': 'Local Folders',
  'mail.server.server2.directory-rel': '[ProfD]Mail/Local Folders',
  'mail.identity.id1.useremail': 'alice@example.test',
  'mail.identity.id1.fullName': 'Alice',
  'mail.identity.id1.htmlSigText': 'Alice <3',
  'mail.identity.id2.useremail': 'garden@example.test',
  'mail.smtp.defaultserver': 'smtp1',
  'mail.smtpserver.smtp1.hostname': 'smtp.example.test',
  'mail.smtpserver.smtp1.try_ssl': 2,
  // Its colour is the one that this label has from the start, so the profile does not name it.
  'mailnews.tags.$label1.tag': 'Urgent',
}

/**
 * Raw, so that the backslashes before the inner quotes reach the file. The account in the first
 * target is the user name from the preferences with its @ written as %40.
 */
const FILTERS = String.raw`version="9"
name="Bills"
enabled="yes"
type="17"
action="Move to folder"
actionValue="imap://alice%40example.test@imap.example.test/archive"
action="AddTag"
actionValue="$label1"
condition="AND (subject,contains,\"bill (paid)\")"
name="Keep"
enabled="yes"
type="17"
action="Move to folder"
actionValue="mailbox://nobody@Local%20Folders/Letters"
condition="AND (subject,contains,keep)"
name="Known people"
enabled="yes"
type="17"
action="Delete"
condition="AND (subject,contains,offer) AND (from,isn't in ab,jsaddrbook://abook.sqlite)"
name="Pass on"
enabled="yes"
type="17"
action="Forward"
actionValue="bob@example.org"
condition="AND (subject,contains,club)"
`

/**
 * An mbox file: a line starting with "From " opens each mail, here two. The second differs in its
 * status, 0009 instead of 0001, and has no tag key.
 */
const LETTERS = `From - Sun Oct  4 08:05:09 2020
X-Mozilla-Status: 0001
X-Mozilla-Keys: $label1
Message-ID: <letter@example.org>
From: bob@example.org
Subject: An old letter

Dear Alice

From - Sun Oct  4 09:05:09 2020
X-Mozilla-Status: 0009
Subject: Thrown away

Gone
`

/** Alice's account with an alias, a signature, a tag, three filters and a local folder. Returns the profile's path. */
export function writeThunderbirdProfile(home: string, morePrefs: Record<string, unknown> = {}): string {
  // Later entries win, so morePrefs can replace a default as well as add to it. JSON puts strings
  // in quotes and leaves numbers bare: a socketType of 3 becomes
  // user_pref("mail.server.server1.socketType", 3);
  const prefs = Object.entries({ ...PREFS, ...morePrefs }).map(
    ([key, value]) => `user_pref("${key}", ${JSON.stringify(value)});`,
  )
  const files = {
    'profiles.ini': '[Profile0]\nName=default\nIsRelative=1\nPath=main\nDefault=1\n',
    'main/prefs.js': prefs.join('\n'),
    'main/ImapMail/imap.example.test/msgFilterRules.dat': FILTERS,
    'main/Mail/Local Folders/Family.sbd/Letters': LETTERS,
  }
  for (const [name, content] of Object.entries(files)) {
    const path = join(home, '.thunderbird', name)
    // The files lie at different depths, so each one's parent folders are made first; existing
    // ones are no error.
    mkdirSync(dirname(path), { recursive: true })
    writeFileSync(path, content)
  }
  return join(home, '.thunderbird/main')
}
