import type { SignatureState } from '#main/openpgp/shared/verdicts.ts'

/** `mails.crypto_content_status`; null where nothing is owed. An "unfetched" mail is known to be encrypted by its structure. */
export type CryptoContentStatus =
  'unfetched' | 'pending' | 'done' | 'locked' | 'key-missing' | 'failed' | 'no-source'
export type DecryptionFailure =
  | 'not-found'
  | 'not-encrypted'
  | 'no-source'
  | 'unavailable'
  | 'encrypted-locked'
  | 'encrypted-key-missing'
  | 'error'
export type FilesRefusal = 'needs-passphrase' | 'key-missing' | 'unavailable'

export interface MailAndPassphrase {
  mailPid: number
  passphrase?: string
}

export interface EnsuredContent {
  status: Exclude<CryptoContentStatus, 'unfetched' | 'pending'> | 'not-encrypted' | 'unavailable'
  changed: boolean
}

export type UnlockAnswer = { ok: true } | { ok: false; status?: DecryptionFailure; error: string }
export type VerifyAnswer = { ok: true; changed: boolean } | { ok: false; error: string }
export type PreparedFiles = { ok: true } | { ok: false; status: FilesRefusal }
export type RecheckAnswer =
  | { ok: true; state: SignatureState | null }
  | { ok: false; reason: FilesRefusal | 'not-applicable' | 'wrong-passphrase' | 'failed' }

export interface DecryptionRequests {
  /** A wrong passphrase writes nothing. */
  'pgp:unlock-mail': (request: MailAndPassphrase) => UnlockAnswer
  'smime:unlock-mail': (request: MailAndPassphrase) => UnlockAnswer
  /** Runs the check that the mail owes, of either method. */
  'pgp:verify-mail': (request: { mailPid: number }) => VerifyAnswer
  'pgp:recheck-signature': (request: MailAndPassphrase) => RecheckAnswer
  'crypto:ensure-mail-content': (request: { mailPid: number }) => EnsuredContent
  'crypto:prepare-attachments': (request: MailAndPassphrase) => PreparedFiles
}

export interface DecryptionEvents {
  /** Body, verdicts or files of these mails were written again. */
  'mail-crypto-content-updated': (change: { pids: number[] }) => void
  'crypto:attachment-needs-passphrase': (mail: { mailPid: number }) => void
}
