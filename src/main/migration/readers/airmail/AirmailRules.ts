// Airmail numbers its conditions and actions. Those without a counterpart get a name that the user can recognise.
import { isSqliteFile } from '../../detection/fileProbes.ts'
import type { ParsedAction, ParsedCondition, ParsedRule } from '../../importModel.ts'
import { allRows, readDatabase } from '../formats/foreignDatabase.ts'
import { readKeyedArchive } from '../formats/plist/BinaryPlist.ts'
import {
  accountCondition,
  folderLevels,
  imapFolderTarget,
  namedCondition,
  unreadableCondition,
} from '../ruleParts.ts'
import {
  type Dictionary,
  dictionary,
  isDictionary,
  isSet,
  list,
  scalar,
  text,
  uniqueBy,
  verbatim,
} from '../values.ts'

/** `host` is empty for an account without an incoming server. */
export type AirmailAccountLookup = (
  address: string,
) => { username: string; host: string; delimiter: string } | undefined

/**
 * Looking up NaN or an unlisted number gives undefined, and the callers rely on that for their
 * fallbacks.
 */
type ByNumber = Record<number, string>

const CLAUSE_DATE = 11
const CLAUSE_ATTACHMENT_TYPE = 51
/** For outgoing and for incoming mail. */
const ACCOUNT_CLAUSES = [200, 300]
/**
 * Shared between the table below and whatItMatches, which recognises the condition by this text.
 * The two must stay the same.
 */
const EVERY_MESSAGE = 'Every message'
const CLAUSE_FIELDS: ByNumber = {
  1: 'from',
  2: 'to',
  3: 'cc',
  4: 'subject',
  5: 'recipient',
  40: 'body',
  50: 'attachment_name',
}
const CLAUSE_NAMES: ByNumber = {
  30: 'Sender is in my contacts',
  31: 'Sender is not in my contacts',
  32: 'Sender is member of a group',
  33: 'Sender is not member of a group',
  100: EVERY_MESSAGE,
}
const TEXT_OPTIONS: ByNumber = {
  1: 'contains',
  2: 'not_contains',
  3: 'starts_with',
  4: 'ends_with',
  5: 'equals',
}
/**
 * These numbers have a meaning for the date clause alone; text clauses look theirs up in
 * TEXT_OPTIONS.
 */
const AGE_OPTIONS: ByNumber = { 50: 'less_than', 51: 'greater_than' }

const ACTION_PLAY_SOUND = 30
/**
 * Being listed here also decides where the value is read: these actions take a folder, the sending
 * ones an address. A number moved to ACTION_TYPES would lose its value.
 */
const FOLDER_ACTIONS: ByNumber = { 1: 'move', 2: 'copy', 5: 'Remove label', 6: 'copy' }
const SENDING_ACTIONS: ByNumber = { 500: 'forward', 501: 'redirect' }
const ACTION_TYPES: ByNumber = {
  3: 'delete',
  4: 'archive',
  20: 'mark_read',
  22: 'flag',
  23: 'mark_unread',
  24: 'unflag',
  26: 'Bounce message',
  [ACTION_PLAY_SOUND]: 'play_sound',
  31: 'bounce',
  32: 'notify',
  50: 'run_script',
  200: 'Export',
  201: 'Export attachments',
  300: 'Send to',
  400: 'Extensions',
  600: 'Snooze',
}

/** Airmail writes the database only with the first rule. */
export function parseRules(path: string, accountOf: AirmailAccountLookup, warnings: string[]): ParsedRule[] {
  // A missing database is therefore no rules rather than a failure, while a real SQLite file
  // without the Rule table still fails in the query.
  if (!isSqliteFile(path)) return []
  const rows = readDatabase(path, db => allRows(db, 'SELECT idx, name, infox FROM Rule ORDER BY idx'))
  const rules = rows.flatMap(({ idx, name, infox }) => {
    const info = readKeyedArchive(infox)
    // An archive that cannot be read is reported, but a rule that readAirmailRule turns down is
    // left out without a word.
    if (isDictionary(info)) return readAirmailRule(idx, text(name), info, accountOf) ?? []
    warnings.push(`Rule "${text(name)}" could not be read and is left out`)
    return []
  })
  return uniqueBy(rules, ({ id }) => id)
}

/** NaN, which no table holds, for anything but a whole number or its digits. */
const integer = (value: unknown) => (/^-?\d+$/.test(scalar(value)) ? Number(value) : Number.NaN)

/** A damaged member comes as an empty dictionary. */
function members(controller: unknown): Dictionary[] {
  // The members stand either directly in datax or one level deeper in SecureArray, and both forms
  // occur for conditions and actions alike as far as this code is concerned.
  const { datax } = dictionary(controller)
  return list(isDictionary(datax) ? datax.SecureArray : datax).map(dictionary)
}

function readAirmailRule(
  idx: unknown,
  name: string,
  info: Dictionary,
  accountOf: AirmailAccountLookup,
): ParsedRule | undefined {
  // Checked before anything else, so that a deleted rule does not take the id of a live one when
  // duplicates are removed.
  if (isSet(info.deletedx) || isSet(info.is_custom_action)) return undefined
  const actions = members(info.actionControllerx).flatMap(
    action => readAirmailAction(action, accountOf) ?? [],
  )
  // A rule whose actions all lack a number has nothing left to do and is dropped. An action with
  // an unknown number is kept under a made-up name and so keeps its rule.
  if (!actions.length) return undefined
  return {
    sourceClient: 'airmail',
    id: text(info.guid) || `airmail-rule-${idx}`,
    name,
    enabled: isSet(info.enabled),
    ...whatItMatches(info, accountOf),
    actions,
    stopProcessing: false,
    ...(integer(info.inboundOutbound) === 1 && { runsOnNewMail: false }),
  }
}

/** The account clause stands among the conditions, but limits the rule in either match mode. */
function whatItMatches(
  info: Dictionary,
  accountOf: AirmailAccountLookup,
): Pick<ParsedRule, 'conditions' | 'matchMode' | 'account'> {
  const isAccountClause = ({ clause }: Dictionary) => ACCOUNT_CLAUSES.includes(integer(clause))
  const clauses = members(info.conditionControllerx)
  // Zero, as a number or as text, means any. A missing value becomes NaN and falls to all, the
  // narrower reading.
  const matchMode = integer(info.conditionBool) === 0 ? 'any' : 'all'
  const conditions = clauses.filter(clause => !isAccountClause(clause)).map(readAirmailCondition)
  const others = conditions.filter(({ field }) => field !== EVERY_MESSAGE)
  // With any, one condition for every message makes the rest irrelevant: two conditions with one
  // other left gives 1 < 2, so everything matches. With all, the same condition adds nothing and
  // the others decide. No conditions at all also match everything.
  const matchesEverything = !others.length || (matchMode === 'any' && others.length < conditions.length)

  const address = text(dictionary(clauses.find(isAccountClause)?.optionFirstValue).mail)
  // Without an address there is no limit to keep. The condition for every message stays just where
  // it decides the result, and is removed where it is redundant.
  if (!address.includes('@')) return { conditions: matchesEverything ? conditions : others, matchMode }
  // The account is then the whole condition. Keeping it beside a condition for every message under
  // any would widen the rule to all accounts.
  if (matchesEverything) return { conditions: [accountCondition(address)], matchMode: 'all' }
  // An unknown account still limits the rule by its address, but carries no server.
  const { host, username = '' } = accountOf(address) ?? {}
  return { conditions: others, matchMode, account: { address, ...(host && { server: { host, username } }) } }
}

function readAirmailCondition({ clause, option, optionText }: Dictionary): ParsedCondition {
  // This is how a damaged member arrives. It becomes a visible condition, because dropping it
  // would make the rule match more mail.
  if (clause === undefined) return unreadableCondition()
  const kind = integer(clause)
  const value = verbatim(optionText)
  const field = CLAUSE_FIELDS[kind]
  // An option outside the table passes through as its own number instead of being taken for
  // another comparison.
  if (field) return { field, operator: TEXT_OPTIONS[integer(option)] ?? scalar(option), value }
  if (kind === CLAUSE_DATE) {
    const operator = AGE_OPTIONS[integer(option)]
    const days = integer(value)
    // NaN fails this comparison too, so text that is no whole number falls through to the Date
    // condition. The text " 7 " comes out as 7.
    if (operator && days > 0) return { field: 'age in days', operator, value: String(days) }
    return { field: 'Date', operator: scalar(option), value }
  }
  // The type is held in the option here, not in the text.
  if (kind === CLAUSE_ATTACHMENT_TYPE) return namedCondition('Attachment type', scalar(option))
  const name = CLAUSE_NAMES[kind]
  return name ? namedCondition(name) : namedCondition(`Airmail condition ${scalar(clause)}`, value)
}

function readAirmailAction(action: Dictionary, accountOf: AirmailAccountLookup): ParsedAction | undefined {
  const kind = integer(action.actionType)
  // Without a number nothing can be said about the action, not even a name for the user.
  if (Number.isNaN(kind)) return undefined
  const type = FOLDER_ACTIONS[kind] ?? SENDING_ACTIONS[kind] ?? ACTION_TYPES[kind] ?? `Airmail action ${kind}`
  if (kind in FOLDER_ACTIONS)
    return { type, value: airmailFolderTarget(dictionary(action.optionSecondValue), accountOf) }
  if (kind in SENDING_ACTIONS) return { type, value: text(action.optionTextSendAddress) }
  const sound = kind === ACTION_PLAY_SOUND && text(dictionary(action.optionFirstValue).systemSoundName)
  return sound ? { type, value: sound } : { type }
}

function airmailFolderTarget(value: Dictionary, accountOf: AirmailAccountLookup): string {
  // The folder is either wrapped in FolderMiniModel or is the value itself.
  const folder = isDictionary(value.FolderMiniModel) ? value.FolderMiniModel : value
  const account = accountOf(text(folder.mail))
  const levels = folderLevels(text(folder.folder_name), account?.delimiter)
  return account?.host && levels.length
    ? imapFolderTarget(account.username, account.host, levels)
    : levels.join('/')
}
