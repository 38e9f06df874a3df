// The words in which other programs name fields, operators and actions, by our name for each.

type Spellings = Record<string, string[]>

/**
 * Spellings are in lower case. Most are written without "_" and "-", as `compactKey` leaves them,
 * but with their spaces; those with an underscore, like "sender_name", are met by the untouched
 * word that `mappedField` tries second. "age in days" shares a field with the dates although its
 * value is a count, so `mapCondition` handles it by its source name.
 */
const FIELD_MAPPING: Spellings = {
  from: ['from', 'sender'],
  sender_name: ['sender_name'],
  to: ['to'],
  recipient: ['recipient', 'recipients', 'anyrecipient', 'to or cc'],
  cc: ['cc'],
  bcc: ['bcc'],
  subject: ['subject'],
  body: ['body', 'content', 'entiremessage', 'message content'],
  reply_to: ['replyto'],
  has_attachments: [
    'hasattachments',
    'hasattachment',
    'containsattachments',
    'attachment',
    'has attachment status',
  ],
  attachment_name: ['attachmentname', 'anyattachment', 'anyattachmentname'],
  size: ['size', 'messagesize'],
  date_received: ['date', 'datesent', 'datereceived', 'date_received', 'age in days'],
  full_headers: ['headers', 'full_headers'],
  mailbox: ['mailbox', 'folder'],
  tag: ['tag', 'label'],
  flag_color: ['flag', 'flag_color'],
  mail_account: ['account', 'mail_account'],
}

/** In lower case, and the words without anything between them. */
const OPERATOR_MAPPING: Spellings = {
  contains: ['contains'],
  not_contains: ['notcontains', 'containsnot', 'doesnotcontain', 'doesntcontain'],
  equals: ['equals', 'is', 'isequalto'],
  not_equals: ['notequals', 'notequal', 'isnot', 'isnt', 'isnotequalto'],
  starts_with: ['startswith', 'startwith', 'beginswith', 'begins'],
  ends_with: ['endswith', 'endwith'],
  matches: ['matches', 'regex', 'regexp', 'matchesregexp', 'matchesexpression'],
  greater_than: ['greaterthan', 'greater', 'larger', 'isgreaterthan', 'isgreaterthanvalue'],
  less_than: ['lessthan', 'less', 'smaller', 'islessthan', 'islessthanvalue'],
  greater_or_equal: ['greaterorequal', 'greaterthanorequal', 'atleast', 'isgreaterthanorequalto'],
  less_or_equal: ['lessorequal', 'lessthanorequal', 'atmost', 'islessthanorequalto'],
  within_last: ['withinlast', 'isinthelast'],
  before: ['before', 'isbefore'],
  after: ['after', 'isafter'],
  exists: ['exists'],
  not_exists: ['notexists'],
  in: ['in'],
  not_in: ['notin'],
}

/**
 * "tag", "label" and "flag" are also names of fields, so the two tables cannot be merged.
 */
const ACTION_MAPPING: Spellings = {
  move_to_mailbox: ['move', 'move_to_mailbox', 'movetofolder', 'moveto'],
  copy_to_mailbox: ['copy', 'copy_to_mailbox', 'copytofolder', 'copyto'],
  move_to_trash: ['delete', 'trash', 'movetotrash', 'move_to_trash'],
  move_to_archive: ['archive', 'move_to_archive'],
  move_to_junk: ['junk', 'spam', 'move_to_junk'],
  mark_as_read: ['mark_read', 'mark_as_read', 'markread', 'markasread', 'mark as read'],
  mark_as_unread: ['mark_unread', 'mark_as_unread', 'markunread', 'markasunread'],
  set_flag_color: ['flag', 'star', 'markflagged', 'set_flag', 'set_flag_color', 'set_color'],
  clear_flag_color: ['unflag', 'clear_flag', 'clear_flag_color'],
  add_tag: ['add_tag', 'tag', 'label'],
  remove_tag: ['remove_tag'],
  set_note: ['set_note', 'note'],
  notify: ['notify', 'notification'],
  run_sound: ['play_sound', 'sound', 'run_sound'],
}

/** Known to have no counterpart here; the list only chooses the wording of the note. */
export const UNSUPPORTED_ACTIONS = [
  'forward',
  'reply',
  'redirect',
  'run_script',
  'print',
  'highlight',
  'bounce',
  'not_junk',
  'markasimportant',
]

/**
 * Gives our name for the first key found in any list, so an earlier key wins over a later one. If
 * two lists held the same spelling, the one higher in the table would win. Undefined when no key
 * is known.
 */
export function lookUp(table: Spellings, ...keys: string[]): string | undefined {
  return keys.map(key => Object.keys(table).find(name => table[name]!.includes(key))).find(Boolean)
}

/**
 * "Mark-As-Read" becomes "markasread", while "Mark As Read" keeps its spaces and needs an entry of
 * its own.
 */
export const compactKey = (word: string) => word.toLowerCase().replace(/[_-]/g, '')
export const mappedField = (field: string) => lookUp(FIELD_MAPPING, compactKey(field), field)
/**
 * Spaces and apostrophes go too, so "doesn't contain" is found as "doesntcontain". No second key
 * is tried: a spelling listed with a separator would not be found.
 */
export const mappedOperator = (operator: string) =>
  lookUp(OPERATOR_MAPPING, operator.toLowerCase().replace(/[\s_'-]/g, ''))
export const mappedAction = (type: string) => lookUp(ACTION_MAPPING, compactKey(type), type)
/**
 * Takes the source's wording as well as our own names, since "not_equals" maps to itself;
 * `mapCondition` passes both. An unknown operator counts as positive.
 */
export const isNegative = (operator: string) =>
  ['not_contains', 'not_equals'].includes(mappedOperator(operator) ?? '')
