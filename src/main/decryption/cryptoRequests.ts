/*
 * Answers requests to unlock, verify or prepare the protected content of one stored mail. Each
 * handler passes its request through `read`, so a mail id is a positive number or 0. Without an
 * id, the unlock and verify requests answer with an error, while the other three hand the 0 on.
 * Both unlock requests end in `unlock` and differ in whether a passphrase is required.
 */
import { guarded } from '#main/foundation/failures.ts'
import { positiveInt } from '#main/foundation/positiveInt.ts'
import { answering } from '#main/openpgp/answering.ts'
import type { Handlers } from '#main/runtime/requests.ts'
import type { MailAndPassphrase, UnlockAnswer } from './channels.ts'
import { prepareEncryptedAttachments } from './EncryptedAttachmentContent.ts'
import { decryptStoredMail, ensureMailCryptoContent } from './MailCryptoContentDAO.ts'
import { recheckDecryptedSignature, verifyStoredMailSignature } from './PgpVerifyMail.ts'
import { smimeAwaitsCheck, verifyStoredSmimeSignature } from './SmimeVerifyMail.ts'

export const cryptoRequests = {
  'pgp:unlock-mail': (_event, request) => {
    const { pid, passphrase } = read(request)
    if (!pid || !passphrase) return { ok: false, error: 'Missing mail id or passphrase.' }
    return answering('pgp:unlock-mail', () => unlock(pid, passphrase))
  },

  'smime:unlock-mail': (_event, request) => {
    const { pid, passphrase } = read(request)
    // A passphrase is optional here: without one, `unlock` runs with undefined, so a key that
    // needs none typed can still open the mail.
    return pid
      ? answering('smime:unlock-mail', () => unlock(pid, passphrase))
      : { ok: false, error: 'Missing mail id.' }
  },

  'pgp:verify-mail': (_event, request) => {
    const { pid } = read(request)
    if (!pid) return { ok: false, error: 'Missing mail id.' }
    return smimeAwaitsCheck(pid) ? verifyStoredSmimeSignature(pid) : verifyStoredMailSignature(pid)
  },

  'pgp:recheck-signature': (_event, request) => {
    const { pid, passphrase } = read(request)
    return recheckDecryptedSignature(pid, { passphrase })
  },

  'crypto:ensure-mail-content': (_event, request) =>
    guarded('crypto:ensure-mail-content failed', () => ensureMailCryptoContent(read(request).pid), {
      status: 'unavailable',
      changed: false,
    } as const),

  'crypto:prepare-attachments': (_event, request) => {
    const { pid, passphrase } = read(request)
    return guarded('crypto:prepare-attachments failed', () => prepareEncryptedAttachments(pid, passphrase), {
      ok: false,
      status: 'unavailable',
    } as const)
  },
} satisfies Handlers

/** The pid 0 names no mail, and a passphrase of blanks is none. */
function read(request: MailAndPassphrase | undefined): { pid: number; passphrase?: string } {
  const typed = request?.passphrase
  // The trim is only a test: ' abc ' goes on with its blanks, which may belong to the passphrase,
  // while '   ' becomes undefined.
  return {
    pid: positiveInt(request?.mailPid) ?? 0,
    passphrase: typeof typed === 'string' && typed.trim() ? typed : undefined,
  }
}

async function unlock(pid: number, passphrase: string | undefined): Promise<UnlockAnswer> {
  const result = await decryptStoredMail(pid, { mode: 'unlock', passphrase })
  // A failure keeps its other fields, and gets a general text only when it brings none of its own.
  return result.ok ? { ok: true } : { ...result, error: result.error ?? 'Unable to decrypt message.' }
}
