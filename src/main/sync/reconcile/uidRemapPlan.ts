import { withoutStoredSuffixes } from '#main/foundation/mails/messageIds.ts'
import { isSurelyAnother, type MailTraits, type StoredTraits, secondOf } from '#main/identity/compareMails.ts'
import { isFallbackMessageId, stripDupUidSuffix } from '#main/identity/storedId.ts'
import type { FolderRow } from '#main/localCopy/folders/FolderRowSnapshot.ts'

interface RemapPlan {
  /** The new UID of each pid. */
  assigned: Map<number, number>
  /** Rows for which the folder has no UID. */
  unplaced: number[]
  /**
   * Rows under a made-up id that cannot be tied to one mail, and drafts that another device has continued: their mails are
   * fetched again, into rows of their own.
   */
  dropped: number[]
}

/**
 * Matches rows with the UIDs of a renumbered folder by Message-ID. Different mails can share a made-up id, so it only
 * counts between one row and one UID, and only when every mail of the folder is accounted for (`fallbackProvable`). When
 * the server has answered for the whole folder (`isWhole`), a row whose made-up id it does not know may be the last copy
 * of its mail.
 *
 * Several mails may share a Message-ID: those of a scanner, or what came directly and by a list. Each row takes the one
 * that fits best by what is `stored`, and none that must be another. A draft keeps its Message-ID when it is continued
 * elsewhere, and its row only takes the copy that it knows: its next upload deletes the one that it names.
 */
export function planUidRemap(
  locals: readonly FolderRow[],
  serverUidsByIdentity: ReadonlyMap<string, readonly number[]>,
  {
    fallbackProvable,
    isWhole,
    stored = new Map(),
    isDrafts = false,
  }: {
    fallbackProvable: boolean
    isWhole: boolean
    stored?: ReadonlyMap<number, StoredTraits>
    isDrafts?: boolean
  },
): RemapPlan {
  const plan: RemapPlan = { assigned: new Map(), unplaced: [], dropped: [] }
  const rows = locals.map(({ pid, message_id, size, date }) => {
    const id = (message_id ?? '').replace(/[<>]/g, '')
    const identity = stripDupUidSuffix(id)
    const known: MailTraits = { size: size || undefined, receivedAt: secondOf(date) }
    return { pid, identity, known, isSecondCopy: identity !== id }
  })
  const madeUp: { pid: number; uid: number }[] = []

  // A mail that shares its Message-ID with others is known by more, so it chooses first.
  const isNamesake = (identity: string) => withoutStoredSuffixes(identity) !== identity
  const groups = [...Map.groupBy(rows, row => row.identity)].sort(
    ([a], [b]) => Number(isNamesake(b)) - Number(isNamesake(a)),
  )
  const taken = new Set<number>()
  for (const [identity, copies] of groups) {
    const uids = (serverUidsByIdentity.get(identity) ?? [])
      .filter(uid => !taken.has(uid))
      .sort((a, b) => b - a)
    if (isFallbackMessageId(identity)) {
      const isProven = fallbackProvable && copies.length === 1 && uids.length === 1
      if (isProven) madeUp.push({ pid: copies[0]!.pid, uid: uids[0]! })
      else if (isWhole && uids.length === 0) plan.unplaced.push(...copies.map(({ pid }) => pid))
      else plan.dropped.push(...copies.map(({ pid }) => pid))
      continue
    }
    copies.sort((a, b) => Number(a.isSecondCopy) - Number(b.isSecondCopy) || a.pid - b.pid)
    for (const fits of isDrafts ? [hasSameSize] : [isSame, hasSameSize, mayBeSame]) {
      for (const { pid, known } of copies) {
        if (plan.assigned.has(pid)) continue
        const uid = uids.find(uid => !taken.has(uid) && fits(known, stored.get(uid) ?? NOTHING_KNOWN))
        if (!uid) continue
        plan.assigned.set(pid, uid)
        taken.add(uid)
      }
    }
    const left = copies.flatMap(({ pid }) => (plan.assigned.has(pid) ? [] : pid))
    ;(isDrafts && uids.length > 0 ? plan.dropped : plan.unplaced).push(...left)
  }

  // A mail without Message-ID has two made-up ids, and a row under each may claim it.
  for (const [uid, claims] of Map.groupBy(madeUp, claim => claim.uid)) {
    if (claims.length === 1) plan.assigned.set(claims[0]!.pid, uid)
    else plan.dropped.push(...claims.map(({ pid }) => pid))
  }
  return plan
}

const NOTHING_KNOWN: StoredTraits = { size: undefined, receivedAt: undefined, writtenAt: undefined }

const hasSameSize = (row: MailTraits, mail: StoredTraits) => row.size === mail.size
const isSame = (row: MailTraits, mail: StoredTraits) =>
  hasSameSize(row, mail) && row.receivedAt === mail.receivedAt
const mayBeSame = (row: MailTraits, mail: StoredTraits) => !isSurelyAnother(row, mail)
