/*
 * Converts the rule elements of an Evolution filter file into parsed rules and derives tags from
 * the labels those rules mention. ruleElements parses the XML once, and its result feeds both
 * readEvolutionFilters and readEvolutionTags. Each rule's parts are read as conditions and
 * actions, with account uids resolved through the accounts map. Label keywords are normalized the
 * same way for rules and tags, so the two can be matched.
 */
import { percentDecoded } from '#main/foundation/percentDecoded.ts'
import { parseWholeXml, type XmlElement } from '#main/foundation/xml.ts'
import { NO_COLOR, type ParsedAction, type ParsedRule, type ParsedTag } from '../../../importModel.ts'
import { lookUp, uniqueBy } from '../../values.ts'
import { folderTarget, limitedToAccount } from '../filterParts.ts'
import { readEvolutionCondition } from './evolutionConditions.ts'
import type { AccountsByUid } from './evolutionSources.ts'
import { evolutionLabelKeyword, statusWord, valuesOf, xmlChild, xmlChildren } from './filterValues.ts'

/**
 * Flags absent from these tables still produce an action, whose type is a descriptive text such as
 * "Set status Replied" for Answered.
 */
const STATUS_SET = { Seen: 'mark_read', Flagged: 'flag', Deleted: 'delete', Junk: 'junk' }
const STATUS_UNSET = { Seen: 'mark_unread', Flagged: 'unflag', Junk: 'not_junk' }
/**
 * Keys are lower case without the $Label prefix, the form readEvolutionTags looks up.
 */
const DEFAULT_LABELS = {
  important: { name: 'Important', color: 'ef2929' },
  work: { name: 'Work', color: 'f57900' },
  personal: { name: 'Personal', color: '4e9a06' },
  todo: { name: 'To Do', color: '3465a4' },
  later: { name: 'Later', color: '75507b' },
}

/** The <rule> elements of a filter file. Throws for a damaged file. */
export function ruleElements(xml: string): XmlElement[] {
  // Blank text means that there are no filters and must not be reported as damage. The parser also
  // passes an empty text when there is no filter text to read.
  if (!xml.trim()) return []
  const root = parseWholeXml(xml)
  if (root?.name !== 'filteroptions') throw new Error('filters.xml is damaged')
  return xmlChildren(xmlChild(root, 'ruleset'), 'rule')
}

const partsOf = (rule: XmlElement, set: 'partset' | 'actionset') => xmlChildren(xmlChild(rule, set), 'part')

export function readEvolutionFilters(rules: XmlElement[], accounts: AccountsByUid): ParsedRule[] {
  // The number is the rule's place in the file, counted before unusable rules are dropped. If the
  // first of three has no actions, the ids are evolution-rule-2 and evolution-rule-3.
  return rules.flatMap((rule, index) => readRule(rule, index + 1, accounts) ?? [])
}

function readRule(element: XmlElement, number: number, accounts: AccountsByUid): ParsedRule | undefined {
  const actionParts = partsOf(element, 'actionset')
  // Checked before the stop parts are taken out, so a rule that does nothing but stop is kept with
  // an empty action list.
  if (actionParts.length === 0) return undefined
  const isStop = (part: XmlElement) => part.attributes.name === 'stop'
  const { enabled, grouping, source = 'incoming', 'account-uid': accountUid = '' } = element.attributes
  // A rule counts as enabled unless the attribute is exactly "false", and as "all" unless the
  // grouping is "any". The stop part becomes a flag on the rule and not an action. Any source
  // other than "incoming" keeps the rule from running on new mail.
  const rule: ParsedRule = {
    sourceClient: 'evolution',
    id: `evolution-rule-${number}`,
    name: xmlChild(element, 'title')?.text.trim() || `Evolution ${number}`,
    enabled: enabled !== 'false',
    conditions: partsOf(element, 'partset').flatMap(part => readEvolutionCondition(part, accounts) ?? []),
    actions: actionParts.filter(part => !isStop(part)).map(part => readEvolutionAction(part, accounts)),
    matchMode: grouping === 'any' ? 'any' : 'all',
    ...(actionParts.some(isStop) && { stopProcessing: true }),
    ...(source.trim() !== 'incoming' && { runsOnNewMail: false }),
  }
  // A uid without a known account still goes through limitedToAccount, with undefined, so the
  // restriction is not silently lost.
  return accountUid.trim() ? limitedToAccount(rule, accounts.get(accountUid.trim())) : rule
}

function readEvolutionAction(part: XmlElement, accounts: AccountsByUid): ParsedAction {
  const { name = '' } = part.attributes
  const { option, content, element } = valuesOf(part)
  // Kept as a function because just the move and copy actions have a folder. A missing folder
  // gives an empty target.
  const target = () =>
    evolutionFolderTarget(xmlChild(element('folder'), 'folder')?.attributes.uri?.trim() ?? '', accounts)
  switch (name) {
    case 'move-to-folder':
      return { type: 'move', value: target() }
    case 'copy-to-folder':
      return { type: 'copy', value: target() }
    case 'delete':
      return { type: 'delete' }
    case 'label':
      return { type: 'add_tag', value: evolutionLabelKeyword(option('label')) }
    case 'unset-label':
      return { type: 'remove_tag', value: evolutionLabelKeyword(option('label')) }
    case 'colour':
      return { type: 'highlight', value: element('colour')?.attributes.spec ?? '' }
    case 'set-status':
      return { type: lookUp(STATUS_SET, option('flag')) ?? `Set status ${statusWord(option('flag'))}` }
    case 'unset-status':
      return { type: lookUp(STATUS_UNSET, option('flag')) ?? `Unset status ${statusWord(option('flag'))}` }
    case 'beep':
      return { type: 'play_sound' }
    case 'play-sound':
      return { type: 'play_sound', value: content('sound') }
    case 'shell':
    case 'pipe':
      return { type: 'run_script', value: content('command') }
    case 'forward':
      return { type: 'forward', value: content('address') }
    default:
      // An unknown action stays in the rule under a descriptive type instead of vanishing.
      return { type: `Evolution action ${name}` }
  }
}

function evolutionFolderTarget(uri: string, accounts: AccountsByUid): string {
  // For uid a and path "INBOX/Big%20bills" the segments become "INBOX" and "Big bills". Splitting
  // comes before decoding, so an encoded slash inside a folder name does not create another level.
  // A URI of another form has no uid and is returned unchanged.
  const [, uid, path = ''] = /^folder:\/\/([^/]+)\/(.*)$/s.exec(uri) ?? []
  return uid
    ? folderTarget(accounts.get(percentDecoded(uid)), path.split('/').filter(Boolean).map(percentDecoded))
    : uri
}

/** Evolution's list of labels is not in its profile; these are the ones that its filters use. */
export function readEvolutionTags(rules: XmlElement[]): ParsedTag[] {
  // Label conditions hold their keyword in "versus", label actions in "label", so both are tried.
  const keywords = rules
    .flatMap(rule => [...partsOf(rule, 'partset'), ...partsOf(rule, 'actionset')])
    .filter(({ attributes }) => attributes.name === 'label' || attributes.name === 'unset-label')
    .map(valuesOf)
    .map(({ option }) => evolutionLabelKeyword(option('versus') || option('label')))
  // Keywords that differ just in case give one tag, with empty ones removed first.
  return uniqueBy(keywords.filter(Boolean), keyword => keyword.toLowerCase()).map(tagKey => {
    // "$Labelwork" becomes "work" and finds the built-in name and color. "$Labelown" is not built
    // in, so it keeps its bare name, gets NO_COLOR and is marked colorUnknown.
    const bareName = tagKey.replace(/^\$Label/, '')
    const builtIn = lookUp(DEFAULT_LABELS, bareName.toLowerCase())
    return {
      sourceClient: 'evolution',
      id: `evolution-tag-${tagKey}`,
      ...(builtIn ?? { name: bareName, color: NO_COLOR }),
      rawData: { tagKey, ...(!builtIn && { colorUnknown: true }) },
    }
  })
}
