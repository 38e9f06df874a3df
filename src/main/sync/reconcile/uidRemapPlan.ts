import { withoutStoredSuffixes } from '#main/foundation/mails/messageIds.ts'
import { isSurelyAnother, type MailTraits, type StoredTraits, secondOf } from '#main/identity/compareMails.ts'
import { isFallbackMessageId, stripDupUidSuffix } from '#main/identity/storedId.ts'
import type { FolderRow } from '#main/localCopy/folders/FolderRowSnapshot.ts'
import { partition } from '#main/localCopy/mails/mailPlaces.ts'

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
  const groups = partition(
    [...Map.groupBy(rows, row => row.identity)],
    ([identity]) => withoutStoredSuffixes(identity) !== identity,
  ).flat()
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
    let [left, open] = [copies, uids]
    const assign = (find: (known: MailTraits) => number | undefined) => {
      left = left.filter(({ pid, known }) => {
        const uid = find(known)
        if (uid) plan.assigned.set(pid, uid)
        if (uid) taken.add(uid)
        return !uid
      })
      open = open.filter(uid => !taken.has(uid))
    }
    // By keys: a device may have sent tens of thousands under one id.
    for (const keyOf of isDrafts ? [sizeOf] : [sizeAndTimeOf, sizeOf, timeOf]) {
      if (left.length === 0) break
      const byKey = Map.groupBy(open, uid => keyOf(stored.get(uid) ?? NOTHING_KNOWN))
      assign(known => byKey.get(keyOf(known))?.shift())
    }
    const mayBe = (known: MailTraits, uid: number) =>
      !taken.has(uid) && !isSurelyAnother(known, stored.get(uid) ?? NOTHING_KNOWN)
    if (!isDrafts) assign(known => open.find(uid => mayBe(known, uid)))
    ;(isDrafts && uids.length > 0 ? plan.dropped : plan.unplaced).push(...left.map(({ pid }) => pid))
  }

  // A mail without Message-ID has two made-up ids, and a row under each may claim it.
  for (const [uid, claims] of Map.groupBy(madeUp, claim => claim.uid)) {
    if (claims.length === 1) plan.assigned.set(claims[0]!.pid, uid)
    else plan.dropped.push(...claims.map(({ pid }) => pid))
  }
  return plan
}

const NOTHING_KNOWN: StoredTraits = { size: undefined, receivedAt: undefined, writtenAt: undefined }

const sizeOf = ({ size }: MailTraits) => size
const timeOf = ({ receivedAt }: MailTraits) => receivedAt
const sizeAndTimeOf = ({ size, receivedAt }: MailTraits) => `${size} ${receivedAt}`
