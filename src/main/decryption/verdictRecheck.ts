import { dbAsync } from '#main/database/dbWorkerPool.ts'
import { settings } from '#main/foundation/settings.ts'
import { scheduleCryptoFollowUp } from './cryptoFollowUp.ts'

const RECHECK_VERSION = 1
const RECHECK_VERSION_KEY = 'smimeVerdictRecheckVersion'
const RECHECK_DELAY_MS = 5_000
const RESET_OLD_VERDICTS = [
  `UPDATE mails SET smime_signature_valid = NULL, smime_error = NULL
  WHERE smime_status = 'signed' AND smime_signature_valid = 0
    AND (smime_error LIKE 'Signature verification failed (%' OR smime_error LIKE '%OID is not RSA%')`,
  `UPDATE mails SET crypto_content_status = 'pending'
  WHERE smime_status = 'signed+encrypted' AND smime_signature_valid = 0`,
  `UPDATE mails SET smime_signature_valid = NULL, smime_error = NULL, crypto_content_status = 'pending'
  WHERE smime_status = 'signed' AND smime_error = 'Opaque-signed S/MIME verification not yet implemented'`,
]

/** Once for each installation: what an older checker got wrong is checked again. */
export async function recheckStaleSmimeVerdicts(): Promise<void> {
  if (Number(settings().get(RECHECK_VERSION_KEY)) >= RECHECK_VERSION) return
  let count = 0
  for (const sql of RESET_OLD_VERDICTS) count += (await dbAsync.run(sql)).changes
  settings().set(RECHECK_VERSION_KEY, RECHECK_VERSION)
  if (count === 0) return
  console.info(`[SmimeVerifyMail] ${count} S/MIME verdicts of an older version are checked again`)
  scheduleCryptoFollowUp(RECHECK_DELAY_MS)
}
