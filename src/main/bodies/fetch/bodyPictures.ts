/*
 * Takes bodies that are already stored and sees to the pictures their HTML shows. Mails that show
 * none drop out first; the others get attachment rows, and then their pictures are fetched over
 * the leased connection under the folder's fetch lock. Both steps are guarded apart, so a failure
 * costs pictures and not the body.
 */
import {
  addMissingInlineImageRows,
  prefetchInlineCidImages,
} from '#main/attachments/pictures/inlineImageRows.ts'
import { selectedUidValidity } from '#main/connections/imapMailbox.ts'
import { type BodyFetchLease, withBodyFetchLock } from '#main/connections/onDemandConnection.ts'
import { guarded } from '#main/foundation/failures.ts'
import type { StructureNode } from '#main/mime/content/EmbeddedMessageFilter.ts'
import { findShownCids } from '#main/mime/shared/cidImages.ts'

export interface ShownMail {
  pid: number
  uid: number
  html: string
  structure: StructureNode | undefined
}

/**
 * Gives the pictures of bodies that were just fetched their rows, and caches them while the connection is
 * open. `uidValidity` is the folder's at that fetch. Never rejects: the bodies are stored already.
 */
export async function keepInlinePictures(
  lease: BodyFetchLease,
  folder: string,
  uidValidity: bigint | undefined,
  mails: readonly ShownMail[],
): Promise<void> {
  const withPictures = mails.flatMap(mail => {
    // A mail without a structure counts as showing no pictures and drops out here, which is what
    // makes the `structure!` below valid.
    const named = mail.structure ? new Set(findShownCids(mail.html)) : new Set<string>()
    return named.size > 0 ? [{ ...mail, named }] : []
  })
  if (withPictures.length === 0) return
  // The rows are written before the lock is asked for, so they exist even when the prefetch is
  // skipped or fails.
  for (const { pid, named, structure } of withPictures) {
    guarded(`[bodyPictures] adding picture rows failed for pid=${pid}:`, () =>
      addMissingInlineImageRows(pid, structure, named),
    )
  }
  const { client } = lease
  const uids = withPictures.map(({ uid }) => uid)
  await guarded(`[bodyPictures] CID image prefetch skipped for ${folder}:`, () =>
    withBodyFetchLock(lease, folder, uids, `body-cid:${folder}`, async () => {
      // UIDs mean something only under one UIDVALIDITY. If the folder was rebuilt since the bodies
      // came, the same UID may name another mail, whose pictures would land under this pid.
      if (uidValidity !== undefined && uidValidity !== selectedUidValidity(client)) return
      for (const { pid, uid, named, structure } of withPictures) {
        await prefetchInlineCidImages(pid, { client, uid, structure: structure! }, folder, named)
      }
    }),
  )
}
