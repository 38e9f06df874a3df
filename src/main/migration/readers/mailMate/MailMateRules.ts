// In MailMate a rule belongs to a mailbox: an IMAP folder, or one of its own such as a smart mailbox.
import type { ParsedAction, ParsedRule } from '../../importModel.ts'
import { accountCondition, imapFolderTarget } from '../ruleParts.ts'
import { type Dictionary, dictionaries, dictionary, list, lookUp, text } from '../values.ts'
import { isColourBit, readMailMateFilter, type TagKeyword } from './MailMateFilter.ts'
import type { MailMateAccountLookup } from './mailMateAccounts.ts'
import { isTrue, type MailMateUrl, readImapUrl } from './mailMateValues.ts'

/**
 * Both come from the caller: one finds the account behind a folder's URL, the other is handed on
 * to the filter reader.
 */
interface RuleContext {
  accountOf: MailMateAccountLookup
  tagKeyword: TagKeyword
}

/**
 * Mailboxes hold mailboxes, so this bounds the recursion of mailboxEntries. The outermost list has
 * depth 0, and whatever lies deeper than 20 is left out.
 */
const MAX_DEPTH = 20

/**
 * Names that can stand where an action otherwise has an IMAP URL. They are looked up in upper
 * case. A move asks SPECIAL_MOVES first, so the entries for archive, trash and junk serve copies.
 */
const SPECIAL_MAILBOXES = {
  ARCHIVE: 'Archive',
  TRASH: 'Trash',
  INBOX: 'INBOX',
  DRAFTS: 'Drafts',
  SENT: 'Sent',
  JUNK: 'Junk',
}
/** A move to one of these is an action of its own here. */
const SPECIAL_MOVES = { ARCHIVE: 'archive', TRASH: 'delete', JUNK: 'junk' }
/**
 * A type that is not in this table is kept as "MailMate action ..." with its own name, so the user
 * still learns of it.
 */
const PLAIN_ACTIONS = {
  expungeMessage: 'delete',
  exportMessage: 'Export',
  runScript: 'run_script',
  playSound: 'play_sound',
}
/**
 * Keys are in lower case because flagActions lowers the flag before it looks here.
 */
const FLAG_SET = { '\\seen': 'mark_read', '\\flagged': 'flag', $notjunk: 'not_junk', $junk: 'Mark as Junk' }
const FLAG_REMOVED = { '\\seen': 'mark_unread', '\\flagged': 'unflag' }
/** No tag stands for these. */
const SYSTEM_FLAGS =
  /^(\\(answered|draft|deleted|recent)|\$(forwarded|redirected|muted|mdnsent|junk|notjunk))$/i

/** The rules of a `Mailboxes.plist`, in its order. */
export function readMailMateRules(file: unknown, context: RuleContext): ParsedRule[] {
  // The first rule with an id wins, so this order lets a rule in deltaMailboxes take precedence
  // over one with the same UUID in mailboxes.
  const { deltaMailboxes, mailboxes } = dictionary(file)
  const byId = new Map<string, ParsedRule>()
  for (const mailbox of [...mailboxEntries(deltaMailboxes), ...mailboxEntries(mailboxes)]) {
    for (const rule of dictionaries(mailbox.rules)) {
      // Without a UUID the number counts the rules kept so far, not the place in the file: after
      // two kept rules it is "mailmate-rule-3", however many were dropped in between.
      const id = text(rule.UUID) || `mailmate-rule-${byId.size + 1}`
      const actions = dictionaries(rule.actions).flatMap(action =>
        readMailMateAction(action, context.accountOf),
      )
      if (!actions.length || byId.has(id)) continue
      byId.set(id, {
        sourceClient: 'mailmate',
        id,
        name: text(rule.description),
        enabled: !isTrue(rule.disabled),
        ...whatItMatches(rule, mailbox, context),
        actions,
        stopProcessing: false,
        ...(!isInbox(text(mailbox.uuid)) && { runsOnNewMail: false }),
      })
    }
  }
  return [...byId.values()]
}

/**
 * Flattens the tree with each mailbox ahead of those inside it, which is what gives the rules
 * their order.
 */
function mailboxEntries(mailboxes: unknown, depth = 0): Dictionary[] {
  if (depth > MAX_DEPTH) return []
  return dictionaries(mailboxes).flatMap(entry => [entry, ...mailboxEntries(entry.mailboxes, depth + 1)])
}

/**
 * An IMAP URL is judged by its whole path, so levels "INBOX" and "Bills" are not the inbox. Any
 * other uuid is compared as it stands, in either case without regard to capitals.
 */
const isInbox = (uuid: string) => (readImapUrl(uuid)?.levels.join('/') ?? uuid).toUpperCase() === 'INBOX'

/**
 * A rule of an IMAP folder is limited by its account, and the folder's own filter is not read. A
 * rule of any other mailbox must also meet that mailbox's filter.
 */
function whatItMatches(
  rule: Dictionary,
  mailbox: Dictionary,
  { accountOf, tagKeyword }: RuleContext,
): Pick<ParsedRule, 'conditions' | 'matchMode' | 'account'> {
  const folder = readImapUrl(mailbox.uuid)
  const own = text(rule.filter)
  const outer = folder ? '' : text(mailbox.filter)
  // The brackets keep an "or" inside either filter from reaching across the "and": outer "a or b"
  // with own "c" must not become "a or (b and c)".
  const filter = readMailMateFilter(outer && own ? `(${outer}) and (${own})` : outer || own, tagKeyword)
  if (!folder) return filter
  const { address, ...server } = accountOfFolder(folder, accountOf)
  // A rule without conditions gets the account's address as its one condition, so that it does not
  // stand there with nothing to match.
  if (address && !filter.conditions.length)
    return { conditions: [accountCondition(address)], matchMode: 'all' }
  return { ...filter, account: { ...(address && { address }), server } }
}

/** A folder's name keeps the server and login that the account was first set up with. */
function accountOfFolder(folder: MailMateUrl, accountOf: MailMateAccountLookup) {
  const { address, host, username } = accountOf(folder.source) ?? {}
  return { address, host: host || folder.host, username: username || folder.username }
}

/**
 * Returns a list because one changeFlags action can set and remove several flags, while an action
 * without a type yields nothing.
 */
function readMailMateAction(action: Dictionary, accountOf: MailMateAccountLookup): ParsedAction[] {
  const type = text(action.type)
  switch (type) {
    case '':
      return []
    case 'moveMessage':
      return [folderAction('move', text(action.mailbox), accountOf)]
    case 'copyMessage':
      return [folderAction('copy', text(action.mailbox), accountOf)]
    case 'redirectMessage':
      return [{ type: 'redirect', value: text(action.recipient) }]
    case 'forwardMessage':
      return [{ type: 'forward', value: text(action.recipient) }]
    case 'changeFlags':
      return [...flagActions(action.enable, true), ...flagActions(action.disable, false)]
  }
  const sound = type === 'playSound' && text(action.path)
  return [{ type: lookUp(PLAIN_ACTIONS, type) ?? `MailMate action ${type}`, ...(sound && { value: sound }) }]
}

function folderAction(
  type: 'move' | 'copy',
  mailbox: string,
  accountOf: MailMateAccountLookup,
): ParsedAction {
  // Only moves are turned into actions of their own. A copy to TRASH stays a copy, with "Trash" as
  // its target.
  const specialMove = type === 'move' && lookUp(SPECIAL_MOVES, mailbox.toUpperCase())
  if (specialMove) return { type: specialMove }
  const folder = readImapUrl(mailbox)
  if (!folder) return { type, value: lookUp(SPECIAL_MAILBOXES, mailbox.toUpperCase()) ?? mailbox }
  const { username, host } = accountOfFolder(folder, accountOf)
  // A URL that names an account but no folder gives an empty target.
  return { type, value: folder.levels.length ? imapFolderTarget(username, host, folder.levels) : '' }
}

/**
 * The order of the checks matters. "\Seen" has an action of its own, "$Junk" under disable is no
 * tag and becomes "Remove keyword $Junk", and what is left, such as "Work", is a tag that keeps
 * its capitals.
 */
function flagActions(flags: unknown, sets: boolean): ParsedAction[] {
  return list(flags)
    .map(text)
    .filter(flag => flag && !isColourBit(flag))
    .map(flag => {
      const type = lookUp<string>(sets ? FLAG_SET : FLAG_REMOVED, flag.toLowerCase())
      if (type) return { type }
      if (SYSTEM_FLAGS.test(flag)) return { type: `${sets ? 'Set' : 'Remove'} keyword ${flag}` }
      return { type: sets ? 'add_tag' : 'remove_tag', value: flag }
    })
}
