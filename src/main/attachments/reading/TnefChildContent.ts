import { networkMonitor } from '#main/connections/NetworkMonitor.ts'
import { db } from '#main/database/sqliteDatabase.ts'
import { guarded } from '#main/foundation/failures.ts'
import { fetchRawSourceForPid } from '#main/localCopy/mails/MailRawSourceDAO.ts'
import { loadStoredMailRow } from '#main/localCopy/mails/storedMessage.ts'
import { parseMessage } from '#main/mime/parser/parseMessage.ts'
import { shownBodyOf } from '#main/mime/shownBody.ts'
import { isTNEFChildPartId } from '#main/mime/tnef/tnefParts.ts'
import { cacheFile, type FileContent, readCachedFile } from '../stores/AttachmentCache.ts'

// A file out of a winmail.dat has no part of its own on the server, so the attachment cache holds its only copy.
// When that is lost, the file is taken out of the server's message again.

interface DerivedFile {
  filename: string
  content: Buffer | null
}

interface ChildRow {
  id: number
  mail_pid: number
  part_id: string | null
  filename: string | null
  size: number | null
}

/** By mail, so that readers of its files share one fetch. The result is by attachment id. */
const inFlight = new Map<number, Promise<Map<number, FileContent> | null>>()

/** The first step of every reader of a server attachment. Never throws. */
export async function cachedOrDerivedFile(
  row: Pick<ChildRow, 'id' | 'mail_pid' | 'part_id'>,
): Promise<FileContent | null> {
  return (await readCachedFile(row.id)) ?? (isTNEFChildPartId(row.part_id) ? rederiveTnefChild(row) : null)
}

/** The file's place in the list that `deriveTnefChildren` returns; null for any other part id. */
export function tnefChildIndex(partId: unknown): number | null {
  const digits = isTNEFChildPartId(partId) && /:(\d+)$/.exec(String(partId))
  return digits ? Number(digits[1]) : null
}

/** The files of a message's winmail.dat as their rows are numbered. Throws when it cannot be parsed. */
export async function deriveTnefChildren(source: Uint8Array): Promise<DerivedFile[]> {
  const parsed = await parseMessage(source)
  shownBodyOf(parsed)
  return parsed.attachments
    .filter(({ isTNEFChild }) => isTNEFChild)
    .map(({ filename, content }) => ({ filename: filename || 'attachment', content: content ?? null }))
}

async function rederiveTnefChild({ id, mail_pid: pid }: { id: number; mail_pid: number }) {
  if (!inFlight.has(pid)) {
    const files = guarded(
      `[TNEF] mail ${pid}: taking the files out again failed`,
      () => rederiveMail(pid),
      null,
    )
    inFlight.set(
      pid,
      files.finally(() => inFlight.delete(pid)),
    )
  }
  return (await inFlight.get(pid))?.get(id) ?? null
}

/** Caches every file of the mail that matches its row. */
async function rederiveMail(pid: number): Promise<Map<number, FileContent> | null> {
  const mail = loadStoredMailRow(pid)
  if (!mail?.uid || !mail.mailbox_path || !mail.mail_account_id) return null
  if (mail.account_type === 'local' || !networkMonitor.isOnline) return null
  const fetched = await fetchRawSourceForPid(pid)
  if (!fetched.success) {
    console.warn(`[TNEF] mail ${pid}: source not fetched (${fetched.error})`)
    return null
  }

  const derived = await deriveTnefChildren(fetched.source)
  const files = new Map<number, FileContent>()
  const rows = 'SELECT id, mail_pid, part_id, filename, size FROM attachments WHERE mail_pid = ?'
  for (const row of db.prepare(rows).all(pid) as ChildRow[]) {
    const { filename, content } = derived[tnefChildIndex(row.part_id) ?? -1] ?? {}
    if (!content) continue
    if (filename !== (row.filename || 'attachment') || (row.size && row.size !== content.length)) {
      console.warn(`[TNEF] attachment ${row.id}: the file taken out does not match its row, not used`)
      continue
    }
    files.set(row.id, { buf: content, charset: null })
    await cacheFile(row.id, content, null)
  }
  console.info(`[TNEF] mail ${pid}: ${files.size} file(s) taken out of the server copy again`)
  return files
}
