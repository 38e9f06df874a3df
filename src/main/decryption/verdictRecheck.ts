/*
 * Finds S/MIME verdicts that match known outdated patterns, resets them and schedules the
 * follow-up that checks them again. A version number in the settings keeps this from running
 * twice.
 */
import { dbAsync } from '#main/database/dbWorkerPool.ts'
import { settings } from '#main/foundation/settings.ts'
import { scheduleCryptoFollowUp } from './cryptoFollowUp.ts'

const RECHECK_VERSION = 1
const RECHECK_VERSION_KEY = 'smimeVerdictRecheckVersion'
const RECHECK_DELAY_MS = 5_000
const OLD_VERDICTS: { where: string; reset: string }[] = [
  {
    where: `smime_status = 'signed' AND smime_signature_valid = 0
      AND (smime_error LIKE 'Signature verification failed (%' OR smime_error LIKE '%OID is not RSA%')`,
    reset: 'smime_signature_valid = NULL, smime_error = NULL',
  },
  {
    where: `smime_status = 'signed+encrypted' AND smime_signature_valid = 0`,
    reset: `crypto_content_status = 'pending'`,
  },
  {
    where: `smime_status = 'signed' AND smime_error = 'Opaque-signed S/MIME verification not yet implemented'`,
    reset: `smime_signature_valid = NULL, smime_error = NULL, crypto_content_status = 'pending'`,
  },
]

/** Once for each installation: what an older checker got wrong is checked again. */
export async function recheckStaleSmimeVerdicts(): Promise<void> {
  // A key that was never set becomes NaN or 0, both below the version, so the recheck runs.
  if (Number(settings().get(RECHECK_VERSION_KEY)) >= RECHECK_VERSION) return
  // Looking through every mail takes seconds in a large mailbox, in which nobody could write if an update did.
  const isOld = OLD_VERDICTS.map(({ where }) => `(${where})`).join(' OR ')
  const old = await dbAsync.all<{ pid: number }>(`SELECT pid FROM mails WHERE ${isOld}`)
  const pids = JSON.stringify(old.map(({ pid }) => pid))
  let count = 0
  for (const { where, reset } of old.length > 0 ? OLD_VERDICTS : []) {
    // The condition is tested again beside the pids: each group resets only its own mails, and one
    // whose verdict changed since the SELECT is left alone.
    const byPid = `UPDATE mails SET ${reset} WHERE pid IN (SELECT value FROM json_each(?)) AND ${where}`
    count += (await dbAsync.run(byPid, [pids])).changes
  }
  // Stored only after the updates, so a failed one leaves the version unset and the next call
  // starts over. It is also stored when nothing matched.
  settings().set(RECHECK_VERSION_KEY, RECHECK_VERSION)
  if (count === 0) return
  console.info(`[CryptoContent] ${count} mails are tried again that an older version failed at`)
  scheduleCryptoFollowUp(RECHECK_DELAY_MS)
}
