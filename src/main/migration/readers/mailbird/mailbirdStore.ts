// The SQLite store of Mailbird Next.
import type {
  ParsedAccount,
  ParsedAction,
  ParsedAlias,
  ParsedCondition,
  ParsedRule,
  ParsedServer,
  ParsedSignature,
  ServerSecurity,
} from '../../importModel.ts'
import { fallbackSignatureName } from '../../SignatureText.ts'
import { askingForMissingServers, ruleAccountRef } from '../accountParts.ts'
import { allRows, type ForeignDatabase, optionalRows } from '../formats/foreignDatabase.ts'
import { providerOfHost, signInWith } from '../providers.ts'
import { namedCondition } from '../ruleParts.ts'
import { type Dictionary, furtherAddresses, port, scalar, text, verbatim, withName } from '../values.ts'

// Each by the store's code.
const SECURITIES: ServerSecurity[] = ['none', 'ssl', 'starttls']
/**
 * The position is the code, so an entry inserted or moved here changes the meaning of stored
 * rules. Type 1 reads as 'from' and Type 4 as 'body', while 5 has no entry and takes the path for
 * unknown conditions in readCondition.
 */
const CONDITION_FIELDS = ['subject', 'from', 'to', 'cc', 'body']
const ACTION_TYPES = ['move', 'copy', 'mark-read', 'flag', 'forward', 'reply', 'archive', 'delete']

/**
 * Gives undefined for a code that is no number and for one outside the table, such as -1 or 9, so
 * each caller has to bring its own fallback.
 */
const byCode = <T>(table: T[], code: unknown) => (typeof code === 'number' ? table[code] : undefined)

/**
 * Accounts are given this id and parseMacOSRules looks them up by it. Both sides must build it
 * here, or rules lose their account.
 */
const accountId = (rowId: unknown) => `mailbird-mac-${rowId}`

/**
 * Aliases are loaded before the accounts, in one query, and then looked up per row. A missing name
 * falls back to the address, and so does a missing user name on either server.
 */
export function parseMacOSAccounts(db: ForeignDatabase): ParsedAccount[] {
  const aliases = macOSAliases(db)
  // Named one by one: the table holds passwords and tokens too.
  const accountRows = allRows(
    db,
    `SELECT Id, Outgoing_Email, Outgoing_Name,
       Incoming_ServerHost, Incoming_ServerPort, Incoming_ServerProtocol, Incoming_Username,
       Outgoing_ServerHost, Outgoing_ServerPort, Outgoing_ServerProtocol, Outgoing_Username
     FROM Accounts`,
  )
  return accountRows.map(row => {
    const email = text(row.Outgoing_Email)
    // Reads one side's columns through their shared prefix. A port that cannot be used gives way
    // to the default, and an unknown protocol code to 'none'. Code 2 gives 'starttls'.
    const server = (side: 'Incoming' | 'Outgoing', defaultPort: number): ParsedServer => ({
      hostname: text(row[`${side}_ServerHost`]),
      port: port(row[`${side}_ServerPort`]) ?? defaultPort,
      security: byCode(SECURITIES, row[`${side}_ServerProtocol`]) ?? 'none',
      username: text(row[`${side}_Username`]) || email,
    })
    // Held apart because its host name also decides the sign-in method below.
    const incoming = server('Incoming', 993)
    return askingForMissingServers({
      sourceClient: 'mailbird',
      id: accountId(row.Id),
      email,
      displayName: text(row.Outgoing_Name) || email,
      incomingServer: { type: 'imap', ...incoming },
      outgoingServer: server('Outgoing', 587),
      ...signInWith(providerOfHost(incoming.hostname)),
      requiresPassword: true,
      aliases: furtherAddresses(aliases(row.Id), email),
    })
  })
}

/**
 * Runs the query once and returns a lookup over the grouped rows. Map keys are compared without
 * conversion, so AccountId has to come back from the store in the same type as the Id of Accounts.
 */
function macOSAliases(db: ForeignDatabase): (rowId: unknown) => ParsedAlias[] {
  const all = optionalRows(
    db,
    'AccountAliases',
    'SELECT AccountId, SenderName, Email FROM AccountAliases ORDER BY Id',
  )
  const byAccount = Map.groupBy(all, row => row.AccountId)
  return rowId => byAccount.get(rowId)?.map(row => withName(text(row.Email), text(row.SenderName))) ?? []
}

export function parseMacOSSignatures(db: ForeignDatabase): ParsedSignature[] {
  return allRows(db, 'SELECT Id, Label, Body FROM Signatures').flatMap(({ Id, Label, Body }) => {
    // A Body stored as a blob arrives as a Buffer and is decoded as UTF-8. A signature whose
    // content turns out empty is dropped below.
    const contentHtml = Buffer.isBuffer(Body) ? Body.toString() : verbatim(Body)
    const name = text(Label) || fallbackSignatureName(scalar(Id))
    return contentHtml ? { sourceClient: 'mailbird', id: `mailbird-mac-sig-${Id}`, name, contentHtml } : []
  })
}

export function parseMacOSRules(db: ForeignDatabase, accounts: ParsedAccount[]): ParsedRule[] {
  // Grouping by scalar(FilterId) and looking up by scalar(Id) puts both keys into the same form.
  // Change one and the rules come out with no conditions or actions.
  const byFilter = (query: string) => Map.groupBy(allRows(db, query), row => scalar(row.FilterId))
  const conditions = byFilter('SELECT FilterId, Type, Value FROM FilterConditions')
  const actions = byFilter('SELECT FilterId, Type, Value FROM FilterActions')
  const accountsById = new Map(accounts.map(account => [account.id, account]))
  // A null AccountId leaves the account key out altogether. An id that matches no account in the
  // list still sets the key, from an undefined account.
  return allRows(db, 'SELECT Id, AccountId, Label FROM Filters').map(({ Id, AccountId, Label }) => ({
    sourceClient: 'mailbird',
    id: `mailbird-mac-rule-${Id}`,
    name: text(Label) || `Filter ${Id}`,
    enabled: true,
    matchMode: 'all',
    conditions: conditions.get(scalar(Id))?.map(readCondition) ?? [],
    actions: actions.get(scalar(Id))?.map(readAction) ?? [],
    ...(AccountId !== null && { account: ruleAccountRef(accountsById.get(accountId(AccountId))) }),
  }))
}

/**
 * An unknown code is kept as a condition named after it, so the rule does not silently lose a
 * restriction and match more mail.
 */
function readCondition({ Type, Value }: Dictionary): ParsedCondition {
  const field = byCode(CONDITION_FIELDS, Type)
  const value = String(Value ?? '')
  return field ? { field, operator: 'contains', value } : namedCondition(`Mailbird condition ${Type}`, value)
}

/**
 * An unknown code becomes part of the type, as in 'Mailbird action 9'. A null, empty or zero Value
 * adds no value key.
 */
function readAction({ Type, Value }: Dictionary): ParsedAction {
  return {
    type: byCode(ACTION_TYPES, Type) ?? `Mailbird action ${Type}`,
    ...(Value ? { value: String(Value) } : {}),
  }
}
