/*
 * Reads Mail's rule files and translates each rule into the importer's conditions and actions. The
 * rules are gone through twice: first to collect the account identifiers they mention, so that
 * these can be resolved together, then to translate each rule with the resulting lookup. That
 * lookup, `accountIn`, is handed down to the criterion and action readers, which use it to turn
 * identifiers in texts and mailbox URLs into logins and hosts. What has no counterpart is mostly
 * kept under its own name or text instead of being dropped.
 */
import { join } from 'node:path'
import { APPLE_MAIL_FLAG_INDEX } from '#main/foundation/flags/flagColors.ts'
import { percentDecoded } from '#main/foundation/percentDecoded.ts'
import type { ParsedAccount, ParsedAction, ParsedCondition, ParsedRule } from '../../importModel.ts'
import { mappedField, mappedOperator } from '../../mapping/ruleVocabulary.ts'
import {
  accountCondition,
  imapFolderTarget,
  localFolderTarget,
  namedCondition,
  unreadableCondition,
} from '../ruleParts.ts'
import {
  type Dictionary,
  dictionaries,
  dictionary,
  isDictionary,
  list,
  scalar,
  text,
  uniqueBy,
} from '../values.ts'
import { type RuleAccount, readRuleAccounts } from './accountStores.ts'
import { type AppleMailScan, listAt, plistAt } from './mailFiles.ts'

/** The account whose identifier stands somewhere in a text. */
type AccountIn = (written: string) => RuleAccount | undefined

const RULE_FILES = ['SyncedRules.plist', 'UnsyncedRules.plist']
const OLDER_RULE_FILES = ['RulesV4.plist', 'MessageRules.plist']
const MAIL_OWN_RULE_KEYS = [
  'IsOneAndOnlyJunkRule',
  'IsOneAndOnlySafeToMarkNotJunkRule',
  'IsOneAndOnlyICalRule',
  'isDefaultRule',
]
const IDENTIFIER_PATTERN = /[\da-f]{8}(?:-[\da-f]{4}){3}-[\da-f]{12}/i
/**
 * The groups are scheme, authority and path. The path keeps its leading slash and may contain line
 * breaks because of the `s` flag.
 */
const MAILBOX_URL_PATTERN = /^([a-z][a-z\d+.-]*):\/\/([^/]*)(.*)$/is
/** Many versions of Mail write its switches as words. */
const isYes = (value: unknown) => value === true || value === 'YES'
const isNo = (value: unknown) => value === false || value === 'NO'
const DATE_HEADERS = ['datesent', 'datereceived']

/** The user's rules of a `MailData` folder, in Mail's order. */
export function parseRules(mailData: string, scanned: ParsedAccount[], scan: AppleMailScan): ParsedRule[] {
  const listsOf = (names: string[]) =>
    names.map(name => listAt(join(mailData, name), scan)).filter(Array.isArray)
  // This counts lists, not rules: a current file that holds an empty list is enough to keep the
  // older files from being read.
  const current = listsOf(RULE_FILES)
  const entries: unknown[] = (current.length ? current : listsOf(OLDER_RULE_FILES)).flat()
  if (!entries.length) return []

  const accounts = readRuleAccounts(accountIdsOf(dictionaries(entries)), scanned, scan.home)
  // A text without an identifier gives the empty key, which `accountIdsOf` never collects, so the
  // lookup ends in undefined.
  const accountIn: AccountIn = written => accounts.get(identifierIn(written))
  const activeState = plistAt(join(mailData, 'RulesActiveState.plist'), scan)
  const rules = entries.map(dictionary).flatMap((rule, index): ParsedRule | [] => {
    const actions = readAppleMailActions(rule, accountIn)
    const stopProcessing = isYes(rule.StopEvaluatingRules)
    // One that only keeps mails from later rules is passed on, so that none of those deletes them.
    if (!actions.length && !stopProcessing) return []
    if (MAIL_OWN_RULE_KEYS.some(key => isYes(rule[key]))) return []
    // `index` counts the skipped entries too, so a generated id follows the position in the files,
    // not in the output.
    return {
      sourceClient: 'apple-mail',
      id: text(rule.RuleId) || `apple-mail-rule-${index}`,
      name: text(rule.RuleName),
      enabled: isActive(rule, activeState),
      conditions: list(rule.Criteria).map(criterion =>
        readAppleMailCriterion(dictionary(criterion), accountIn),
      ),
      actions,
      matchMode: isNo(rule.AllCriteriaMustBeSatisfied) ? 'any' : 'all',
      stopProcessing,
    }
  })
  return uniqueBy(rules, ({ id }) => id)
}

/**
 * Collecting and looking up both go through here, so the upper-case keys agree however a rule
 * writes them.
 */
const identifierIn = (value: unknown) => IDENTIFIER_PATTERN.exec(text(value))?.[0].toUpperCase() ?? ''

/**
 * These must cover the same fields from which `accountIn` is later given text. An identifier that
 * is not collected here cannot be resolved afterwards.
 */
function accountIdsOf(rules: Dictionary[]): Set<string> {
  const written = rules.flatMap(rule => [
    rule.MailboxURL,
    rule.CopyToMailboxURL,
    ...dictionaries(rule.Criteria)
      .filter(({ Header }) => text(Header).toLowerCase() === 'account')
      .flatMap(({ Expression, AccountURL }) => [Expression, AccountURL]),
  ])
  return new Set(written.map(identifierIn).filter(Boolean))
}

/** Rules are shared between a user's Macs; the state file says which of them run on this one. */
function isActive(rule: Dictionary, activeState: unknown): boolean {
  const id = text(rule.RuleId)
  // With a state file, a rule runs only if its id is listed there with a yes; a rule without an id
  // is off. Without the file, a rule is on unless `Active` is a no, so a missing `Active` means
  // on.
  return isDictionary(activeState) ? id !== '' && isYes(activeState[id]) : !isNo(rule.Active)
}

function readAppleMailCriterion(criterion: Dictionary, accountIn: AccountIn): ParsedCondition {
  const { Expression } = criterion
  const header = text(criterion.Header)
  const qualifier = text(criterion.Qualifier)
  if (!header) return unreadableCondition()
  const field = mappedField(header) ?? header
  if (field === 'has_attachments') return { field, operator: 'equals', value: 'true' }
  if (field === 'mail_account') return accountCondition(accountCriterionValue(criterion, accountIn))
  // A list or dictionary would read as the empty text, which every mail contains.
  if (typeof Expression === 'object' || (Expression === undefined && !qualifier)) return namedCondition(field)

  const operator = qualifier ? (mappedOperator(qualifier) ?? qualifier) : 'contains'
  if (DATE_HEADERS.includes(header.toLowerCase()) && isAgeInDays(criterion, operator)) {
    return { field: 'age in days', operator, value: String(Number(Expression)) }
  }
  return { field, operator, value: String(Expression ?? '') }
}

/**
 * Accepts whole days above zero: "14" passes, "0" and "1.5" do not. When any test fails, the
 * criterion keeps its ordinary field and its expression as written.
 */
function isAgeInDays({ Expression, DateIsRelative, DateUnitType }: Dictionary, operator: string): boolean {
  const days = Number(scalar(Expression))
  return (
    (operator === 'less_than' || operator === 'greater_than') &&
    !/^(yes|true|1)$/i.test(scalar(DateIsRelative)) &&
    Number(scalar(DateUnitType)) === 0 &&
    Number.isInteger(days) &&
    days > 0
  )
}

function accountCriterionValue({ Expression, AccountURL }: Dictionary, accountIn: AccountIn): string {
  const written = text(Expression) || text(AccountURL)
  const { email = '', username = '' } = accountIn(written) ?? {}
  // A resolved account without an address still helps if its login looks like one. Otherwise the
  // rule's own text is kept.
  return email || (username.includes('@') ? username : written)
}

/** Also those that no rule here can perform, so that the user is told about them. */
function readAppleMailActions(rule: Dictionary, accountIn: AccountIn): ParsedAction[] {
  // Takes a single recipient or a list of them; empty ones are dropped and the rest joined with a
  // comma.
  const addresses = (value: unknown) => [value].flat().map(text).filter(Boolean).join(', ')
  // Gives a list of one or none, so that the final `flat` removes what does not apply. Without a
  // value the key is left out altogether.
  const when = (holds: boolean, type: string, value?: string) =>
    holds ? [{ type, ...(value !== undefined && { value }) }] : []
  const withValue = (type: string, value: string) => when(value !== '', type, value)
  const forward = addresses(rule.ForwardRecipients)
  const redirect = addresses(rule.RedirectRecipients)
  // With `AutoResponseType` 1 and no recipients, a rule without a message still yields "reply";
  // with a forward recipient it yields just "forward".
  const respondsOtherwise = !forward && !redirect && Number(scalar(rule.AutoResponseType)) > 0
  return [
    when(isYes(rule.ShouldTransferMessage), 'move', appleMailFolderTarget(text(rule.MailboxURL), accountIn)),
    when(
      isYes(rule.ShouldCopyMessage),
      'copy',
      appleMailFolderTarget(text(rule.CopyToMailboxURL), accountIn),
    ),
    when(isYes(rule.HighlightTextUsingColor), 'highlight'),
    withValue('play_sound', text(rule.SoundName)),
    when(isYes(rule.NotifyUser), 'bounce'),
    when(isYes(rule.SendNotification), 'notify'),
    withValue('forward', forward),
    withValue('redirect', redirect),
    when(text(rule.ResponseMessage) !== '' || respondsOtherwise, 'reply'),
    when(isYes(rule.Deletes), 'delete'),
    when(isYes(rule.MarkRead), 'mark_read'),
    when(isYes(rule.MarkFlagged), 'flag', APPLE_MAIL_FLAG_INDEX[Number(scalar(rule.FlagColor))] ?? 'red'),
    withValue('run_script', text(rule.AppleScript)),
  ].flat()
}

function appleMailFolderTarget(url: string, accountIn: AccountIn): string {
  const [, scheme, authority = '', path = ''] = MAILBOX_URL_PATTERN.exec(url) ?? []
  if (!scheme) return url
  // Mail writes accented letters decomposed, servers composed.
  const levels = path
    .split('/')
    .filter(Boolean)
    .map(level => percentDecoded(level).normalize('NFC'))
  if (!levels.length) return ''
  if (scheme.toLowerCase() === 'local') return localFolderTarget(levels)
  const account = scheme.toLowerCase() === 'imap' ? accountIn(authority) : undefined
  const login = account?.username || account?.email
  // Without a login or a host the account cannot be named, and just the folder path remains, such
  // as "Work/Café".
  return login && account.host ? imapFolderTarget(login, account.host, levels) : levels.join('/')
}
