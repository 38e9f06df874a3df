/*
 * Finds mail clients, reads one of their profiles, and imports what the user picked from it,
 * reporting each phase to the main window as it goes. An import scans the profile again and picks
 * by id, so ids have to come out the same in both scans. The quick items are imported one after
 * another, the mail folders last. A note of what is still to be done is kept meanwhile and dropped
 * only when the import gets to its end without the app leaving.
 */
import { finishBeforeExit, isLeaving } from '#main/runtime/exitState.ts'
import { broadcast, getMainWindow, sendTo } from '#main/runtime/windowEvents.ts'
import { detectAllClients } from './detection/ClientDetector.ts'
import { fetchMailsOf, finishImport } from './importedAccounts.ts'
import { importAccount, importAliases } from './importers/AccountImport.ts'
import { importMailFolders } from './importers/MailFolderImport.ts'
import { importRule, isGuard } from './importers/RuleImport.ts'
import { importSignature } from './importers/SignatureImport.ts'
import { importTag } from './importers/TagImport.ts'
import type { ParsedRule, ProfileScanResult } from './importModel.ts'
import {
  type MailImportProgress,
  type MigrationOptions,
  type MigrationProgress,
  type MigrationSessionResult,
  summaryOf,
} from './importResults.ts'
import {
  applyEnteredServerSettings,
  withoutPopAccounts,
  withSignInPolicies,
} from './mapping/accountPolicies.ts'
import { PROFILE_READERS } from './profileReaders.ts'
import { CLIENT_DISPLAY_NAMES, type ClientDetectionResult, type ClientId } from './shared/clients.ts'
import { forgetUnfinishedImport, noteUnfinishedImport } from './unfinishedImport.ts'

function emitProgress(
  phase: MigrationProgress['phase'],
  currentStep: string,
  progress: number,
  message: string,
  mails?: MailImportProgress,
): void {
  // Without a main window the event is dropped, and the work goes on.
  const window = getMainWindow()
  if (window) sendTo(window.page, 'migration:progress', { phase, currentStep, progress, message, mails })
}

/**
 * Rounds down, so 2 of 3 gives 66 and 100 appears only once done reaches total. An empty total
 * gives 0 instead of NaN.
 */
const percent = (done: number, total: number) => (total > 0 ? Math.floor((done / total) * 100) : 0)

const countsText = (accounts: number, rules: number, signatures: number, tags: number) =>
  `${accounts} account(s), ${rules} rule(s), ${signatures} signature(s), ${tags} tag(s)`

export function detectClients(): ClientDetectionResult[] {
  const names = new Intl.ListFormat('en').format(Object.values(CLIENT_DISPLAY_NAMES))
  emitProgress('detecting', 'Scanning for installed email clients...', 0, `Looking for ${names}`)
  const results = detectAllClients()
  emitProgress(
    'detecting',
    'Detection complete',
    100,
    `Found ${results.filter(({ detected }) => detected).length} email client(s)`,
  )
  return results
}

export async function scanProfile(client: ClientId, profilePath: string): Promise<ProfileScanResult> {
  emitProgress('parsing', 'Reading profile configuration...', 0, `Parsing ${client} profile`)
  const reader = await PROFILE_READERS[client]()
  // POP accounts go before the counting, so the message below counts only what the caller gets.
  const scan = withoutPopAccounts(await reader.parseProfile(profilePath))
  const { accounts, rules, signatures, tags, mailFolders = [] } = scan
  emitProgress(
    'parsing',
    'Profile scan complete',
    100,
    `Found ${countsText(accounts.length, rules.length, signatures.length, tags.length)}`,
  )
  // A reader may leave mailFolders out; callers get an empty list then.
  return { ...scan, accounts: accounts.map(withSignInPolicies), mailFolders }
}

function selectionOf(scan: ProfileScanResult, options: MigrationOptions) {
  // Keeps the order and the objects of the scan, whatever the order of the ids; the search for
  // lost guards relies on both. Ids that the scan lacks are ignored.
  const pick = <Item extends { id: string }>(items: Item[] = [], ids: string[] = [], isWanted = true) =>
    isWanted ? items.filter(({ id }) => ids.includes(id)) : []
  return {
    accounts: pick(scan.accounts, options.selectedAccountIds, Boolean(options.importAccounts)).map(account =>
      applyEnteredServerSettings(account, options.accountServerSettings?.[account.id]),
    ),
    tags: pick(scan.tags, options.selectedTagIds, Boolean(options.importTags)),
    rules: pick(scan.rules, options.selectedRuleIds, Boolean(options.importRules)),
    signatures: pick(scan.signatures, options.selectedSignatureIds, Boolean(options.importSignatures)),
    mailFolders: pick(scan.mailFolders, options.selectedMailFolderIds),
  }
}

/**
 * Imports the chosen items of a fresh scan. The order counts: rules name accounts and tags, signatures name accounts
 * and aliases, and the mail, which takes long and can be stopped, comes last. No item's failure stops the next.
 */
export async function executeMigration(
  client: ClientId,
  profilePath: string,
  options: MigrationOptions,
): Promise<MigrationSessionResult> {
  const timestamp = Date.now()
  emitProgress('importing', 'Starting migration...', 0, 'Preparing to import accounts and rules')
  const scan = await scanProfile(client, profilePath)
  // Lays the changes over the full options, so a note holds everything needed to start the import
  // again.
  const noteLeft = (left: Partial<MigrationOptions>) =>
    noteUnfinishedImport({ client, profilePath, options: { ...options, ...left } })
  // Written before the first item is imported. A scan that throws leaves no new note.
  noteLeft({})
  const chosen = selectionOf(scan, options)
  // Mail folders are not counted: they report their own percentage, by bytes.
  const total = chosen.accounts.length + chosen.tags.length + chosen.rules.length + chosen.signatures.length
  let begun = 0
  // Nothing is caught here, so work must return a failure as a result; a throw would end the whole
  // import.
  async function each<Item extends { name: string } | { email: string }, Result>(
    kind: string,
    items: Item[],
    work: (item: Item) => Result | Promise<Result>,
  ) {
    const results: Result[] = []
    for (const item of items) {
      const name = 'email' in item ? item.email : `"${item.name}"`
      // The step counts within one kind, the percentage over all kinds. It includes the item just
      // begun: with 4 items the first shows 25, and the last shows 100 while it still runs.
      emitProgress(
        'importing',
        `Importing ${kind} ${results.length + 1}/${items.length}`,
        percent(++begun, total),
        `Importing ${name}`,
      )
      results.push(await work(item))
    }
    return results
  }

  const accounts = await each('account', chosen.accounts, account => importAccount(account, options))
  for (const account of accounts) importAliases(account)
  const tags = await each('tag', chosen.tags, importTag)
  const lostGuards: ParsedRule[] = []
  let rulesPassed = 0
  const rules = await each('rule', chosen.rules, rule => {
    const place = scan.rules.indexOf(rule)
    // The rules skipped since the last chosen one. With A, G, B in the scan and A and B chosen, B
    // has place 2 and rulesPassed is 1, so the slice is G. If G is a guard, B and every later
    // chosen rule get it in lostGuards.
    const leftOutByUser = scan.rules.slice(rulesPassed, place)
    for (const guard of leftOutByUser.filter(isGuard)) lostGuards.push(guard)
    rulesPassed = place + 1
    return importRule(rule, options.skipIncompatibleRules, lostGuards, scan.mailFolders)
  })
  const signatures = await each('signature', chosen.signatures, signature =>
    importSignature(signature, accounts),
  )
  const noteFoldersLeft = (selectedMailFolderIds: string[]) =>
    noteLeft({
      importAccounts: false,
      importTags: false,
      importRules: false,
      importSignatures: false,
      selectedMailFolderIds,
    })
  // From here on a repeated import would take up only the folders, not import the accounts, rules
  // and the rest twice.
  noteFoldersLeft(chosen.mailFolders.map(({ id }) => id))
  broadcast('refresh-all-mail-data-from-db')
  // The folders may take an hour, in which the user reads and writes.
  const fetched = fetchMailsOf(accounts)
  const mailFolders =
    chosen.mailFolders.length > 0
      ? await finishBeforeExit(
          importMailFolders(chosen.mailFolders, profilePath, emitMailProgress, noteFoldersLeft),
        )
      : []
  // When the app is leaving, folders may remain, so the note stays.
  if (!isLeaving()) {
    forgetUnfinishedImport()
    void fetched.then(finishImport)
  }

  const items = { accounts, rules, signatures, tags, mailFolders }
  const summary = summaryOf(items)
  const counts = countsText(
    summary.accountsImported,
    summary.rulesImported,
    summary.signaturesImported,
    summary.tagsImported,
  )
  emitProgress('complete', 'Migration complete', 100, `Imported ${counts}`)
  return {
    sessionId: `migration-${timestamp}`,
    timestamp,
    sourceClient: client,
    profilePath,
    ...items,
    summary,
  }
}

function emitMailProgress(mails: MailImportProgress): void {
  const step = `Importing mails of folder ${mails.foldersDone + 1}/${mails.foldersTotal}`
  // Bytes, since folders differ widely in size: 50 of 200 gives 25, however many folders are done.
  emitProgress(
    'importing',
    step,
    percent(mails.bytesDone, mails.bytesTotal),
    `Importing "${mails.targetLevels.join('/')}"`,
    mails,
  )
}
