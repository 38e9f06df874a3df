/** Folders that import each other, and why neither can own what both need. `checkImports.ts` refuses others. */
export const FOLDER_PAIRS: Readonly<Record<string, string>> = {
  'actions queue':
    'A change goes to the server at once or waits in the queue, which then marks junk in the same way.',
  'arrivals automation': 'Rules act on arriving mail, and ask for it once they are loaded.',
  'arrivals desktop': 'Arriving mail is announced; the announcer asks what arrived.',
  'arrivals intake':
    'The table of what acts on arriving mail names bounces; the intake hands every new row to it.',
  'attachments decryption': 'The files of an encrypted mail come from its decryption.',
  'automation folders': 'Rules name folders, and a renamed folder renames them there.',
  'automation integrations':
    'Rules hand mails to services, and what waits for one is tried again when its settings change.',
  'automation tags': 'Rules set tags, and a tag that replaces a Gmail folder replaces it in the rules.',
  'bodies intake':
    'A body that is fetched late is stored like an arriving one; newsletters are counted on arrival.',
  'calendar integrations': 'A calendar is one of the services, and speaks HTTP like the others.',
  'calendar sending': 'An answer to an invitation is a mail, built anew when the outbox sends it.',
  'compose decryption':
    'A draft is decrypted before its window opens, and its protection is read from what was decrypted.',
  'compose sending': 'A sent draft is deleted; a draft is protected, and kept in the outbox, like a mail.',
  'contacts localCopy': 'Each new row says whether its sender is blocked.',
  'decryption intake': 'Decrypted text is stored like text that arrived.',
  'decryption openpgp': 'A new key opens mail that waited for it.',
  'desktop sending': 'A typed answer to a notification is sent, and sending makes a sound.',
  'localCopy schema':
    'The tables name the columns that rows are written with; their upgrades use the same statements.',
  'migration tags': "Tags that another program wrote into mail files are read with that program's list.",
  'pages/help pages/mailCommands': 'The list of shortcuts shows the commands, one of which opens it.',
  'pages/mailCommands pages/rules': 'A command makes or runs a rule on the selected mails.',
  'pages/mailCommands pages/triage':
    'Snoozing and reminders are commands that can be undone like the others.',
  'pages/mainWindow pages/search': 'The search field and its results lie in the main window.',
  'pages/reading pages/settings':
    'A notice on a mail opens the details of its certificate, and the keys page those of a sender.',
  'queue tags': 'Tag changes wait in the queue, and a renamed label waits for it to be empty.',
  'schema search': 'The search index is built with the tables, from the indexes that they declare.',
}
