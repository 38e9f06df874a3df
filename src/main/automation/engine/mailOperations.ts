/*
 * Turns one rule action into a change on a batch of mail refs. changeInPlace looks the type up in
 * CHANGES and reports the pids that failed, while moveToRole hands the batch to a mover from
 * ROLE_MOVES. leadsAway and wouldDouble change nothing; a caller asks them beforehand which mails
 * a move or a copy should take. Read state and flags pass through onServer, which drops refs
 * without a positive uid, whereas tags and notes are tried on every ref given.
 */
import { liesInTarget, moveItemOf, type ScopeMailRef } from '#main/actions/bulk/scopeRefs.ts'
import { setFlagColor } from '#main/actions/flags/flagColor.ts'
import { writeReadState } from '#main/actions/flags/readState.ts'
import type { MoveOptions } from '#main/actions/move/moveSteps.ts'
import {
  moveMessagesToArchiveMailbox,
  moveMessagesToJunkMailbox,
  moveMessagesToTrashMailbox,
  type RoleMove,
} from '#main/actions/move/roleMoves.ts'
import { playAlertSound } from '#main/desktop/sounds.ts'
import { type FlagColor, normalizeFlagColor } from '#main/foundation/flags/flagColors.ts'
import { announceNote } from '#main/intake/mailNotes.ts'
import { pidsOf } from '#main/localCopy/mails/mailPlaces.ts'
import { type ActionWith, effectOf } from '#main/search/shared/catalogue.ts'
import { type RuleAction, valueAsText } from '#main/search/shared/ruleTypes.ts'
import { applyTagToMailItems } from '#main/tags/changes/applyTagChanges.ts'
import { resolveTagTargetsForPids } from '#main/tags/changes/tagTargets.ts'
import { setNoteForMail } from '#main/triage/NoteDAO.ts'
import { noteFromText } from '#main/triage/shared/noteText.ts'
import { showRuleNotification } from './actionNotices.ts'

// What an action does to some mails, for the run on one mail and the run over a folder alike.

interface ChangeResult {
  /**
   * A mail that an action passed over is not listed, so an empty list does not prove that anything
   * changed.
   */
  failedPids: readonly number[]
  /** The database was locked, and nothing has changed. */
  isLocked?: boolean
  tagsChanged?: boolean
}

type Change = (
  value: unknown,
  refs: readonly ScopeMailRef[],
  suppressBroadcast: boolean,
) => ChangeResult | Promise<ChangeResult>

const NOTHING_FAILED: ChangeResult = { failedPids: [] }

const ROLE_MOVES: Record<Exclude<ActionWith<'move'>, 'move_to_mailbox'>, RoleMove> = {
  move_to_trash: moveMessagesToTrashMailbox,
  move_to_archive: moveMessagesToArchiveMailbox,
  move_to_junk: moveMessagesToJunkMailbox,
}

/** Whether an action that moves mails takes this one out of its folder. */
export function leadsAway(
  { type, value }: RuleAction,
  mail: Pick<ScopeMailRef, 'mailbox_id' | 'special_use'>,
): boolean {
  // The target is a mailbox id for move_to_mailbox and otherwise the rest of the type:
  // move_to_junk is compared as 'junk'.
  return !liesInTarget(mail, type === 'move_to_mailbox' ? valueAsText(value) : type.replace('move_to_', ''))
}

/** Whether a copy would lie beside the mail itself, which no later action takes away. */
export function wouldDouble(
  { value }: RuleAction,
  mail: Pick<ScopeMailRef, 'mailbox_id' | 'special_use'>,
  later: readonly RuleAction[],
): boolean {
  // Each later move is measured from the mail's present folder. For a mail in folder A and a copy
  // to A, a later move to B makes this true, so the copy is no double; with no later move, or one
  // to A again, it would be.
  const goesAway = later.some(action => effectOf(action.type) === 'move' && leadsAway(action, mail))
  return !goesAway && liesInTarget(mail, valueAsText(value))
}

/** To the trash, the archive or the junk folder. The mails must be of one account. */
export function moveToRole(
  type: string,
  refs: readonly ScopeMailRef[],
  options: MoveOptions,
): ReturnType<RoleMove> {
  // The cast checks nothing: a type that is no key of ROLE_MOVES, such as move_to_mailbox, finds
  // no function here and the call throws.
  return ROLE_MOVES[type as keyof typeof ROLE_MOVES](refs.map(moveItemOf), options)
}

/** The actions that leave their mails in their folders. */
const CHANGES: Record<ActionWith<'mark' | 'note' | 'alert'>, Change> = {
  mark_as_read: (_, refs) => setSeen(true, refs),
  mark_as_unread: (_, refs) => setSeen(false, refs),
  // An empty or non-text colour leaves the flag as it is; only clear_flag_color passes null on.
  set_flag_color: (color, refs) =>
    typeof color === 'string' && color ? setFlag(normalizeFlagColor(color), refs) : NOTHING_FAILED,
  clear_flag_color: (_, refs) => setFlag(null, refs),
  add_tag: (tag, refs, suppressBroadcast) => setTag(tag, true, refs, suppressBroadcast),
  remove_tag: (tag, refs, suppressBroadcast) => setTag(tag, false, refs, suppressBroadcast),
  set_note(text, refs, suppressBroadcast) {
    const note = typeof text === 'string' ? noteFromText(text) : null
    // Writes the note as well as telling whether that worked, so the filter below must call it
    // exactly once per mail.
    const isSet = (pid: number) => {
      const result = setNoteForMail(pid, note)
      if (result.ok && !suppressBroadcast) announceNote(pid, result)
      return result.ok
    }
    return { failedPids: pidsOf(refs).filter(pid => !isSet(pid)) }
  },
  notify(text, refs) {
    for (const mail of refs) showRuleNotification(text, mail)
    return NOTHING_FAILED
  },
  run_sound() {
    playAlertSound()
    return NOTHING_FAILED
  },
}

/** An action that this version does not know changes nothing. */
export async function changeInPlace(
  { type, value }: RuleAction,
  refs: readonly ScopeMailRef[],
  suppressBroadcast: boolean,
): Promise<ChangeResult> {
  // Looks at own keys only, so a type such as 'toString' counts as unknown and does not reach an
  // inherited function.
  if (Object.hasOwn(CHANGES, type))
    return CHANGES[type as keyof typeof CHANGES](value, refs, suppressBroadcast)
  console.warn('[automation] unknown action', type)
  return NOTHING_FAILED
}

/** Mails that are on no server are left out. */
async function onServer(
  all: readonly ScopeMailRef[],
  change: (refs: readonly ScopeMailRef[]) => Promise<boolean>,
): Promise<ChangeResult> {
  const refs = all.filter(ref => ref.uid > 0)
  // The answer covers the batch as a whole. With uids 0, 12 and 15, the change gets the last two;
  // if it returns false, both count as failed, and the mail with uid 0 is still not reported.
  const isDone = refs.length === 0 || (await change(refs))
  return { failedPids: isDone ? [] : pidsOf(refs) }
}

function setSeen(seen: boolean, all: readonly ScopeMailRef[]) {
  return onServer(all, refs => writeReadState(pidsOf(refs), seen))
}

function setFlag(color: FlagColor | null, all: readonly ScopeMailRef[]) {
  return onServer(all, refs => setFlagColor(refs.map(moveItemOf), color))
}

async function setTag(
  tag: unknown,
  adds: boolean,
  refs: readonly ScopeMailRef[],
  suppressBroadcast: boolean,
): Promise<ChangeResult> {
  const id = Number(tag)
  // A value such as 'abc' becomes NaN and ends here, with no tag changed and no mail failed.
  if (!Number.isFinite(id)) return NOTHING_FAILED
  const { failedPids, localApplied, localFailure } = await applyTagToMailItems(
    id,
    adds,
    resolveTagTargetsForPids(pidsOf(refs)),
    { suppressEvents: true, suppressToast: true, suppressBroadcast },
  )
  // Only a 'busy' failure sets isLocked; any other shows through failedPids alone.
  return { failedPids, tagsChanged: localApplied, isLocked: localFailure === 'busy' }
}
