// One rule out of a Sieve script of one `if`. What cannot be expressed faithfully is refused as a whole.

import { percentDecoded } from '#main/foundation/percentDecoded.ts'
import type { ParsedAction, ParsedRule } from '../../../importModel.ts'
import { lookUp } from '../../values.ts'
import { parseSieve, type SieveCall, Unreadable } from './sieveSyntax.ts'
import { flatten } from './sieveTests.ts'

/**
 * Either a complete rule or a reason, told apart by "ok"; there is no partly converted rule.
 */
type SieveResult =
  | ({ ok: true } & Required<Pick<ParsedRule, 'conditions' | 'actions' | 'matchMode' | 'stopProcessing'>>)
  | { ok: false; reason: string }

/** By the name behind "special://". */
const SPECIAL_FOLDERS: Record<string, ParsedAction> = {
  spam: { type: 'junk' },
  junk: { type: 'junk' },
  trash: { type: 'trash' },
  deleted: { type: 'trash' },
  archive: { type: 'archive' },
  inbox: { type: 'move', value: 'INBOX' },
  sent: { type: 'move', value: 'Sent' },
  drafts: { type: 'move', value: 'Drafts' },
}
/**
 * Keys are lower case and keep their backslash, because flagAction lowers the flag before it looks
 * here.
 */
const FLAG_SET = { '\\seen': 'mark_read', '\\flagged': 'flag', '\\deleted': 'delete' }
const FLAG_REMOVED = { '\\seen': 'mark_unread', '\\flagged': 'unflag' }

/**
 * Parsing, flattening the test and reading the commands may each throw Unreadable, and one such
 * throw refuses the whole script.
 */
export function sieveToRule(script: string): SieveResult {
  try {
    const { tests, block } = theOneIf(parseSieve(script))
    if (tests.length !== 1 || !block) throw new Unreadable('if without one test')
    return {
      ok: true,
      ...flatten(tests[0]!),
      actions: block.filter(command => !isDiscardInVain(command, block)).flatMap(readActions),
      stopProcessing: block.some(({ name }) => name === 'stop'),
    }
  } catch (error) {
    // Any other error is not a verdict on the script and passes through.
    if (error instanceof Unreadable) return { ok: false, reason: error.message }
    throw error
  }
}

function theOneIf(script: SieveCall[]): SieveCall {
  // A require only declares extensions and has no effect on the rule.
  const commands = script.filter(({ name }) => name !== 'require')
  if (commands.length === 1 && commands[0]!.name === 'if') return commands[0]!
  // An else counts as a command of its own beside the if, so it is looked for here just to give
  // the more exact reason.
  const hasElse = commands.some(({ name }) => name === 'elsif' || name === 'else')
  throw new Unreadable(hasElse ? 'elsif or else' : 'not one if with a test')
}

/** Sieve deletes only what no other command of the rule keeps or files. */
function isDiscardInVain(command: SieveCall, block: SieveCall[]): boolean {
  // A fileinto with :copy does not count: "fileinto :copy "A"; discard;" still copies and deletes.
  const keeps = ({ name, tags }: SieveCall) => name === 'keep' || (name === 'fileinto' && !tags.has('copy'))
  return command.name === 'discard' && block.some(keeps)
}

function readActions({ name, lists, tags, block }: SieveCall): ParsedAction[] {
  // An empty block is refused too, since an empty array is truthy.
  if (block) throw new Unreadable(`"${name}" with a block inside the rule`)
  switch (name) {
    case 'keep':
    case 'stop':
      // Neither becomes an action: stop is read into stopProcessing, and keep matters only for
      // dropping a discard.
      return []
    case 'fileinto':
      // A list such as ["A", "B"] is refused, because one action names one folder.
      if (lists.flat().length !== 1) throw new Unreadable('fileinto without one folder')
      return [folderAction(lists[0]![0]!.trim(), tags.has('copy') ? 'copy' : 'move')]
    case 'redirect':
      return [{ type: 'redirect', value: lists[0]?.[0] ?? '' }]
    case 'discard':
      return [{ type: 'delete' }]
    case 'addflag':
    case 'setflag':
    case 'removeflag':
      // The first of several arguments names a variable.
      return (lists.length > 1 ? lists.slice(1) : lists)
        .flat()
        .flatMap(flags => flags.match(/\S+/g) ?? [])
        .map(flag => flagAction(name, flag))
    // Other commands pass under their own name without their arguments: vacation "away" gives the
    // type vacation.
    default:
      return [{ type: name }]
  }
}

function folderAction(target: string, type: 'move' | 'copy'): ParsedAction {
  const specialName = /^special:\/\/(.+)/is.exec(target)?.[1]
  if (specialName) {
    const special = lookUp(SPECIAL_FOLDERS, specialName.toLowerCase())
    return special && type === 'move' ? { ...special } : { type, value: special?.value ?? specialName }
  }
  const urlPath = /^[a-z][a-z\d+.-]*:\/\/[^/]*\/(.*)/is.exec(target)?.[1]
  return { type, value: urlPath === undefined ? target : percentDecoded(urlPath) }
}

function flagAction(command: string, flag: string): ParsedAction {
  const removes = command === 'removeflag'
  const type = lookUp<string>(removes ? FLAG_REMOVED : FLAG_SET, flag.toLowerCase())
  if (type) return { type }
  // A system flag without an entry in the table keeps its command as the type, so that it does not
  // turn into a tag.
  if (flag.startsWith('\\')) return { type: command, value: flag }
  return { type: removes ? 'remove_tag' : 'add_tag', value: flag }
}
