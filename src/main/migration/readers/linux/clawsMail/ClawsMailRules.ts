// A line of matcherrc: [enabled|disabled] [rulename "…"] [account N] criteria actions
import type { ParsedAction, ParsedRule } from '../../../importModel.ts'
import { lookUp } from '../../values.ts'
import { folderTarget, limitedToAccount } from '../filterParts.ts'
import type { ClawsAccount } from './clawsAccounts.ts'
import { readConditions } from './clawsConditions.ts'
import { RuleWords, UnreadableRule } from './RuleWords.ts'

/** How many words follow an action, and its type where we have a word for it. */
const ACTION_ARGUMENTS: Record<string, [count: number, type?: string]> = {
  move: [1, 'move'],
  copy: [1, 'copy'],
  delete: [0, 'delete'],
  mark: [0, 'flag'],
  unmark: [0, 'unflag'],
  mark_as_read: [0, 'mark_read'],
  mark_as_unread: [0, 'mark_unread'],
  mark_as_spam: [0, 'junk'],
  mark_as_ham: [0, 'not_junk'],
  forward: [2, 'forward'],
  forward_as_attachment: [2, 'forward'],
  redirect: [2, 'redirect'],
  execute: [1, 'run_script'],
  color: [1, 'highlight'],
  set_tag: [1, 'add_tag'],
  unset_tag: [1, 'remove_tag'],
  lock: [0],
  unlock: [0],
  hide: [0],
  ignore: [0],
  watch: [0],
  clear_tags: [0],
  score: [1],
  change_score: [1],
  set_score: [1],
  add_to_addressbook: [2],
}

/**
 * Reads each line on its own, so that a bad one costs only itself. Lines are numbered over the
 * whole section, so a skipped line does not shift the ids or names of later rules.
 */
export function readClawsRules(
  matcherrc: string,
  accounts: ClawsAccount[],
  warnings: string[],
): ParsedRule[] {
  const leftOut: string[] = []
  // Turns true once an enabled line that moves, deletes or stops could not be read. That line
  // would have kept some mail from the rules after it, so those are marked from then on.
  let lacksGuard = false
  const rules = clawsMatcherSection(matcherrc, 'filtering').flatMap((line, index) => {
    try {
      const rule = readClawsRule(new RuleWords(line), index + 1, accounts)
      return lacksGuard ? { ...rule, lacksGuard } : rule
    } catch (error) {
      // Only grammar failures are absorbed; any other error is passed on.
      if (!(error instanceof UnreadableRule)) throw error
      // Works on the raw text, because the line has no parsed form. A disabled line held nothing
      // back, so it does not count.
      lacksGuard ||= /\s(move|delete|stop)(\s|$)/.test(line) && !line.startsWith('disabled')
      // Searched in the raw line as well: the name can be intact even if a later quote is left
      // open.
      leftOut.push(/rulename "([^"]{1,100})"/.exec(line)?.[1] ?? `#${index + 1}`)
      return []
    }
  })
  if (leftOut.length > 0) warnings.push(`Claws Mail rules that could not be read: ${leftOut.join(', ')}`)
  return rules
}

function clawsMatcherSection(matcherrc: string, heading: string): string[] {
  const lines: string[] = []
  let isInside = false
  for (const line of matcherrc.split('\n').map(line => line.trim())) {
    // Any heading in brackets ends the section, including those of single folders, and only the
    // exact one opens it.
    if (/^\[[^\]]*\]$/.test(line)) isInside = line === `[${heading}]`
    else if (isInside && line) lines.push(line)
  }
  return lines
}

/**
 * The words are taken in a fixed order from the shared `words`: state, name, account, criteria,
 * then actions. Reordering these reads would take words that belong to another part.
 */
function readClawsRule(words: RuleWords, number: number, accounts: ClawsAccount[]): ParsedRule {
  // A line without either word counts as enabled.
  const enabled = words.accept('enabled', 'disabled') !== 'disabled'
  const name = words.accept('rulename') && words.next('quoted')
  // 0 stands for no account, so `account 0` does not limit the rule either.
  const accountId = words.accept('account') ? words.number() : 0
  const rule: ParsedRule = {
    sourceClient: 'claws-mail',
    id: `claws-mail-rule-${number}`,
    name: name || `Claws Mail ${number}`,
    enabled,
    ...readConditions(words),
    actions: [],
  }
  // Runs at least once, so a line that ends after its criteria throws for lack of an action.
  do {
    if (words.accept('stop')) rule.stopProcessing = true
    else rule.actions.push(readAction(words, accounts))
  } while (!words.done)
  // Claws Mail runs no further rule on a mail that one has moved or deleted.
  if (rule.actions.some(({ type }) => type === 'move' || type === 'delete')) rule.stopProcessing = true
  // An unknown number still goes through `limitedToAccount`, with no account, so the rule is not
  // passed off as one for all accounts.
  return accountId === 0 ? rule : limitedToAccount(rule, accounts.find(({ id }) => id === accountId)?.account)
}

function readAction(words: RuleWords, accounts: ClawsAccount[]): ParsedAction {
  const word = words.next('bare')
  const known = lookUp(ACTION_ARGUMENTS, word)
  if (!known) throw new UnreadableRule()
  const [count, type] = known
  const value = Array.from({ length: count }, () => words.next()).at(-1)
  if (!type) return { type: `Claws Mail action ${word}` }
  if (value === undefined) return { type }
  return {
    type,
    value: type === 'move' || type === 'copy' ? clawsFolderTarget(value.trim(), accounts) : value,
  }
}

/** A folder's id reads "#imap/Name of the account/INBOX/Lists". */
function clawsFolderTarget(folderId: string, accounts: ClawsAccount[]): string {
  // `#imap/Work/INBOX/Big bills` splits into imap, Work and `INBOX/Big bills`. An id of another
  // shape leaves the path empty.
  const [, kind, store, path = ''] = /^#([a-z]+)\/([^/]*)(?:\/(.*))?$/s.exec(folderId) ?? []
  const owner = kind === 'imap' ? accounts.find(({ name }) => name === store) : undefined
  // Only an IMAP folder gets an owner, so `#mh/Mailbox/old/2020` becomes `old/2020`. When nothing
  // is left to name a folder, the raw id is kept.
  return folderTarget(owner?.account, path.split('/').filter(Boolean)) || folderId
}
