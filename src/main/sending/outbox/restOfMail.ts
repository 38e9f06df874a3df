import { commitDurably } from '#main/database/commitDurably.ts'
import { db } from '#main/database/sqliteDatabase.ts'
import { comparableAddress } from '#main/foundation/addresses/comparableAddress.ts'
import { extractEmailAddress } from '#main/foundation/addresses/outgoingAddresses.ts'
import { t } from '#main/i18n/mainI18n.ts'
import type { RejectedRecipient } from '../channels.ts'
import { areRefusedForGood, refusedMarker } from '../shared/rejectedRecipients.ts'
import { broadcastOutboxStatus, getOutboxItemForEdit } from './OutboxDAO.ts'
import { putOff } from './putOff.ts'

/** What was to follow the mail has followed it. One that the user took back may turn out to have left. */
const NARROW = `
  UPDATE outbox SET to_addresses = @to, cc_addresses = @cc, bcc_addresses = @bcc, post_send_action = NULL, refused_json = NULL,
    named_json = ifnull(named_json, json_object('to', json(to_addresses), 'cc', json(ifnull(cc_addresses, '[]')))),
    pgp_options_json = json_remove(pgp_options_json, '$.recipientEmails')
  WHERE id = @id AND status IN ('sending', 'editing')`

const KEEP = `
  UPDATE outbox SET status = @status, last_error = @marker, attempts = 0, draft_pid = NULL, delay_until = NULL
  WHERE id = @id AND status IN ('sending', 'editing')`

/**
 * The server has taken the mail, but not for these recipients. The row goes on for them alone: whatever ends the app now,
 * they get it once, and the others not again. It stays the same mail, so that whoever answers to all reaches all. Once
 * the last of them have it, the row names nobody.
 */
export function narrowToRest(id: number, unreached: readonly string[]): void {
  const row = getOutboxItemForEdit(id)
  if (!row || (unreached.length === 0 && !row.named_json)) return
  const rest = new Map(unreached.map(address => [comparable(address), address]))
  const [to, cc, bcc] = [row.to_addresses, row.cc_addresses, row.bcc_addresses].map(list =>
    (list ?? []).filter(entry => rest.delete(comparable(entry))),
  )
  const lists = { to, cc, bcc: [...bcc!, ...rest.values()] }
  const values = Object.entries(lists).map(([name, list]) => [name, JSON.stringify(list)])
  commitDurably(() => db.prepare(NARROW).run({ id, ...Object.fromEntries(values) }))
}

/** Those refused for good wait for the user, who may correct them; the others for the server. */
export function keepForRefused(id: number, refused: readonly RejectedRecipient[]): void {
  const isFinal = areRefusedForGood(refused)
  commitDurably(() => {
    narrowToRest(
      id,
      refused.map(({ address }) => address),
    )
    const status = isFinal ? 'failed' : 'pending'
    db.prepare(KEEP).run({ id, status, marker: refusedMarker(refused, t) })
  })
  if (!isFinal) putOff(id)
  broadcastOutboxStatus()
}

/** The envelope has the bare address, and its domain in ASCII. */
const comparable = (entry: string) => comparableAddress(extractEmailAddress(entry))
