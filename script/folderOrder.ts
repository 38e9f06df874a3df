/**
 * The folders from bottom to top: each imports only those before it. `checkImports.ts` refuses others, unless the table
 * below says why.
 */
export const FOLDER_ORDER: readonly string[] = `
  foundation i18n database runtime connections identity mime security localCopy
  owed openpgp smime threads search tags attachments authenticity queue
  compose actions triage arrivals accounts integrations contacts schema decryption
  intake automation sync folders sending bodies backup desktop calendar migration live app

  pages/betweenWindows
  pages/theme pages/boot pages/composables pages/components pages/tags pages/folders pages/gallery pages/backup
  pages/mailCommands pages/triage pages/help pages/firstRun pages/accountSetup pages/contacts pages/integrations
  pages/conditions pages/smartFolders pages/agreement pages/calendar pages/rules pages/lock pages/sending
  pages/reading pages/attachments pages/editor pages/compose pages/overview pages/threadWindow pages/search
  pages/newsletters pages/migration pages/mainWindow pages/settings`
  .trim()
  .split(/\s+/)

/** A folder, those above it that it imports all the same, and why. */
export const IMPORTS_UPWARD: readonly [from: string, to: string, why: string][] = [
  ['localCopy', 'contacts', 'Each new row says whether its sender is blocked.'],
  ['localCopy', 'schema', 'The tables name the columns that rows are written with.'],
  ['threads', 'schema', 'Queries name the indexes that the tables declare.'],
  ['search', 'schema', 'Queries name the indexes that the tables declare.'],
  ['search', 'contacts', 'A search finds people, too, and the dashboard leaves out blocked ones.'],
  ['search', 'bodies', 'A condition on the text has it fetched.'],
  ['owed', 'compose actions sending migration', 'It asks everybody who may still owe a server something.'],
  [
    'openpgp',
    'attachments authenticity',
    'Keys come as files of a mail, and in headers that count only if the sender is proven.',
  ],
  ['openpgp', 'decryption', 'A new key opens mail that waited for it.'],
  ['tags', 'queue', 'Tag changes wait in the queue, and a renamed label waits for it to be empty.'],
  ['tags', 'automation', 'A tag that goes, or replaces a Gmail folder, does so in the rules.'],
  ['tags', 'migration', "Tags that another program wrote into mail files are read with that program's list."],
  ['attachments', 'decryption', 'The files of an encrypted mail come from its decryption.'],
  ['authenticity', 'contacts', 'Nobody warns of a sender whose mail the user has wanted.'],
  [
    'queue',
    'actions',
    'A change goes to the server at once or waits in the queue, which then marks junk in the same way.',
  ],
  [
    'compose',
    'decryption bodies',
    'A draft of another program is fetched and decrypted before its window opens.',
  ],
  ['compose', 'sending', 'A draft is protected, and kept in the outbox, like a mail.'],
  ['actions', 'bodies', 'A mail is copied with its text, and an opened newsletter is counted.'],
  ['actions', 'live', 'A flag goes over the connection that is open anyway.'],
  ['triage', 'sync', 'A follow-up waits until the answers that came meanwhile are here.'],
  [
    'arrivals',
    'contacts intake automation desktop',
    'Its table names everybody who acts on a mail that arrived.',
  ],
  ['accounts', 'live', 'A new password restarts the live connections.'],
  ['integrations', 'automation', 'What waits for a service is tried again when its settings change.'],
  ['integrations', 'bodies desktop', 'A task gets the text of its mail, or the mail as a PDF.'],
  ['integrations', 'calendar', 'A calendar is one of the services.'],
  ['decryption', 'intake', 'Decrypted text is stored like text that arrived.'],
  ['intake', 'sending', 'A read receipt is noted on the mail that it is for.'],
  ['intake', 'bodies', 'Newsletters are counted on arrival.'],
  ['automation', 'desktop', 'A rule can make a sound.'],
  ['sync', 'migration', 'Rules of another program find their folders once the server has listed them.'],
  ['sending', 'desktop', 'Sending makes a sound.'],
  ['sending', 'calendar', 'An answer to an invitation is a mail, built anew when the outbox sends it.'],
  ['pages/theme', 'pages/composables', 'The theme is a setting.'],
  ['pages/mailCommands', 'pages/help', 'The list of shortcuts shows the commands, one of which opens it.'],
  [
    'pages/mailCommands',
    'pages/rules pages/triage',
    'Making a rule, snoozing and reminding are commands like the others.',
  ],
  ['pages/contacts', 'pages/mainWindow', "Contacts are a view of the main window, in the list's place."],
  ['pages/sending', 'pages/compose', 'Whoever redirects a mail chooses its recipients as in a new one.'],
  ['pages/reading', 'pages/settings', 'A notice on a mail opens the details of its certificate.'],
  ['pages/search', 'pages/mainWindow', 'The search field and its results lie in the main window.'],
]
