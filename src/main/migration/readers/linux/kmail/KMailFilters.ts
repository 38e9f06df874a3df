/*
 * Turns the numbered filter groups of KMail's settings into rules for the import. Each group
 * passes through readFilter, which gathers conditions and actions separately and then narrows the
 * rule to an account if the filter was meant for chosen ones. The shared Context links resource
 * names to accounts and folder numbers to paths. A test or action without a counterpart is kept
 * under a descriptive name, so that it can be told apart from what can be carried over.
 */
import type { ParsedAccount, ParsedAction, ParsedCondition, ParsedRule } from '../../../importModel.ts'
import { mappedOperator } from '../../../mapping/ruleVocabulary.ts'
import { type KeyFile, keyFileString } from '../../formats/KeyFile.ts'
import { unreadableCondition } from '../../ruleParts.ts'
import { lookUp } from '../../values.ts'
import {
  condition,
  folderTarget,
  headerField,
  kilobytes,
  limitedToAccount,
  stateCondition,
} from '../filterParts.ts'
import { numberedNames } from '../numberedNames.ts'
import type { FolderLookup } from './akonadiFolders.ts'
import { type Group, isFalse, isTrue, kconfigList, text } from './kconfig.ts'

interface Context {
  /** By the name of the Akonadi resource. */
  accounts: Map<string, ParsedAccount>
  folder: FolderLookup
}

const LETTERS = [...'ABCDEFGHIJKLMNOPQRSTUVWXYZ']
const MAX_ACTIONS = 64
const APPLIES_TO = { allButImap: '1', chosenAccounts: '2' }
const TAG_OPERATORS = { contains: 'equals', 'contains-not': 'not_equals', 'not-equal': 'not_equals' }
const DATE_OPERATORS = { less: 'before', greater: 'after' }
const PSEUDO_FIELDS = {
  '<recipients>': 'recipient',
  '<body>': 'body',
  '<message>': 'entiremessage',
  '<any header>': 'headers',
}
const STATUS_SET = { R: 'mark_read', U: 'mark_unread', G: 'flag' }
const STATUS_UNSET = { R: 'mark_unread', G: 'unflag' }

export function readKMailFilters(file: KeyFile, context: Context): ParsedRule[] {
  return (
    numberedNames(file.keys(), /^Filter #(\d+)$/)
      .map(({ name, number }) => readFilter(file.get(name), number + 1, context))
      // One that only keeps mails from later filters is passed on, so that none of those deletes them.
      .filter(({ actions, stopProcessing }) => actions.length > 0 || stopProcessing)
  )
}

/**
 * The number is that of the group plus one, so "Filter #0" without a name or identifier becomes
 * "KMail 1" with the id kmail-rule-1.
 */
function readFilter(filter: Group, number: number, context: Context): ParsedRule {
  const applicability = text(filter, 'Applicability')
  // An absent key stands for check-mail, but a key with an empty value stays an empty list, and
  // the rule then does not run on new mail.
  const occasions = kconfigList(filter?.get('apply-on') ?? 'check-mail')
  // Only IMAP accounts are set up here, and a filter for all others never touched their mail.
  const runsOnNewMail = occasions.includes('check-mail') && applicability !== APPLIES_TO.allButImap
  const rule: ParsedRule = {
    sourceClient: 'kmail',
    id: `kmail-rule-${text(filter, 'identifier') || number}`,
    name: text(filter, 'name') || `KMail ${number}`,
    enabled: !isFalse(filter, 'Enabled'),
    conditions: readConditions(filter),
    actions: readActions(filter, context),
    matchMode: text(filter, 'operator').toLowerCase() === 'or' ? 'any' : 'all',
    ...(isTrue(filter, 'StopProcessingHere') && { stopProcessing: true }),
    ...(!runsOnNewMail && { runsOnNewMail: false }),
  }
  if (applicability !== APPLIES_TO.chosenAccounts) return rule
  const resources = kconfigList(filter?.get('accounts-set'))
  // With several chosen resources, or one that is unknown, there is no single account to name.
  // limitedToAccount then adds no condition and sets a reference without an account.
  return limitedToAccount(rule, resources.length === 1 ? context.accounts.get(resources[0]!) : undefined)
}

function readConditions(filter: Group): ParsedCondition[] {
  const count = text(filter, 'rules')
  // Conditions are lettered from A, so a count of 2 reads fieldA and fieldB. An empty or
  // unreadable count gives an empty slice, which the check at the end tells from a real 0.
  const conditions = LETTERS.slice(0, Number(count)).flatMap(letter => {
    const field = text(filter, `field${letter}`)
    return field
      ? readKMailCondition(
          field,
          text(filter, `func${letter}`),
          keyFileString(filter?.get(`contents${letter}`)),
        )
      : []
  })
  // Without conditions, a filter is one for all mail. A damaged one lacks them too, or the count behind them.
  return conditions.length > 0 || count === '0' ? conditions : [unreadableCondition()]
}

function readKMailCondition(field: string, func: string, contents: string): ParsedCondition {
  // Attachment tests are told by their function, whatever the field is, so they come before the
  // switch.
  if (/^has-(no-)?attachment$/.test(func))
    return condition('has_attachments', 'equals', func === 'has-attachment')
  // An empty text must not become 0: "larger than 0" would match every mail.
  const number = contents.trim() ? Number(contents) : Number.NaN
  // False unless the contents are a finite number and the function is a greater or less test.
  // "greater" with 1536 bytes becomes greater_than 2, since 1.5 kilobytes are rounded.
  const comparison = Number.isFinite(number) && /^(greater|less)/.test(func) && mappedOperator(func)
  // A name that is no field of the import keeps the condition visible without giving it a wrong
  // meaning.
  const named = (name: string) => condition(name, func, contents)
  switch (field.toLowerCase()) {
    case '<size>':
      return comparison ? condition('size', comparison, kilobytes(number)) : named('Size in bytes')
    case '<age in days>':
      return comparison ? condition('age in days', comparison, number) : named('Age in days')
    case '<status>':
      return stateCondition(
        `Message is ${func === 'not-equal' || func === 'contains-not' ? 'not ' : ''}${contents.trim()}`,
      )
    case '<tag>':
      // A tag is compared as a whole, so contains becomes equals. A function outside the table,
      // such as not-regexp, keeps KMail's name.
      return condition('tag', lookUp(TAG_OPERATORS, func) ?? func, contents)
    case '<date>': {
      const operator = lookUp(DATE_OPERATORS, func)
      return operator ? condition('date', operator, contents) : named('Date')
    }
    case '<encryption>':
      return named('Encryption')
    default:
      return condition(
        lookUp(PSEUDO_FIELDS, field.toLowerCase()) ?? headerField(field),
        mappedOperator(func) ?? func,
        contents,
      )
  }
}

function readActions(filter: Group, context: Context): ParsedAction[] {
  // Text that is no number becomes 0, and the upper bound keeps a damaged, huge count from
  // building a huge array. Names count from 0, so 2 actions are action-name-0 and action-name-1.
  const length = Math.min(Number(text(filter, 'actions')) || 0, MAX_ACTIONS)
  return Array.from({ length }).flatMap((_, n) => {
    const name = text(filter, `action-name-${n}`)
    return name ? readKMailAction(name, text(filter, `action-args-${n}`), context) : []
  })
}

function readKMailAction(name: string, value: string, context: Context): ParsedAction {
  switch (name) {
    case 'transfer':
      return { type: 'move', value: kmailFolderTarget(value, context) }
    case 'copy':
      return { type: 'copy', value: kmailFolderTarget(value, context) }
    case 'delete':
      return { type: 'delete' }
    case 'set status':
      return { type: lookUp(STATUS_SET, value) ?? `Set status ${value}` }
    case 'unset status':
      // Unsetting U has no entry in the table, so its type reads "Unset status Unread".
      return { type: lookUp(STATUS_UNSET, value) ?? `Unset status ${value === 'U' ? 'Unread' : value}` }
    case 'redirect':
    case 'forward':
      return { type: name, value }
    case 'execute':
    case 'filter app':
      return { type: 'run_script', value }
    case 'play sound':
      return { type: 'play_sound', value }
    default:
      return { type: `KMail action ${name}` }
  }
}

/**
 * A folder of a resource without an account, such as a local one, gives a bare path like "Old"; a
 * number that the lookup does not know gives a text like "Akonadi 99".
 */
function kmailFolderTarget(folderNumber: string, context: Context): string {
  const folder = context.folder(folderNumber)
  return folder
    ? folderTarget(context.accounts.get(folder.resource), folder.levels)
    : `Akonadi ${folderNumber}`
}
