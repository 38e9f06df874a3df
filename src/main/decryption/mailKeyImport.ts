/*
 * Collects OpenPGP public keys from mails: the one announced in the headers, and those enclosed in
 * files or text. `learnKeysOfMail` runs the two paths one after the other. Enclosed keys pass from
 * `keyBlocksOf`, which gathers armored blocks, to `importEnclosedKeys`, which stores them and
 * tells the windows about new records.
 */
import type { FetchMessageObject } from 'imapflow'
import { guarded } from '#main/foundation/failures.ts'
import { t } from '#main/i18n/mainI18n.ts'
import { getAllOwnAddresses, normalizeAddress } from '#main/localCopy/accounts/OwnAddresses.ts'
import type { ParsedAttachment, ParsedMessage } from '#main/mime/parser/parsedMessage.ts'
import { isSyncKeyFile, mayHoldKey } from '#main/mime/parts/cryptoStructure.ts'
import { asBuffer } from '#main/mime/raw/MimeRaw.ts'
import { learnAutocryptKey } from '#main/openpgp/autocrypt/AutocryptPeerIngest.ts'
import { syncKeyImportHold } from '#main/openpgp/autocrypt/holds.ts'
import { autoImportedKeyPayload, storePublicKeysFromMail } from '#main/openpgp/keys/arrivingKeys.ts'
import { separateKeys } from '#main/openpgp/keys/PGPManager.ts'
import {
  extractArmoredPublicKeyBlocks,
  extractPublicKeyCandidates,
} from '#main/openpgp/keys/publicKeyBlocks.ts'
import { broadcast } from '#main/runtime/windowEvents.ts'

/** The user is asked about each. The others can still be imported from their files. */
const MAX_KEYS = 20

type Part = Pick<ParsedAttachment, 'contentType' | 'filename' | 'content'>

/** A fetch of the text parts brings the small key files along as `keyParts`. */
type KeyImportSource = ParsedMessage & { keyParts?: Part[] }

type FetchedMail = Pick<FetchMessageObject, 'envelope' | 'internalDate'>

/**
 * Only a missing envelope list falls back to the parsed header, as when a caller passes `{}` for
 * the message. An empty list does not: `[0]` then gives undefined, and the callers go on without a
 * sender.
 */
const senderOf = (message: FetchedMail, parsed: ParsedMessage) =>
  (message.envelope?.from ?? parsed.from ?? [])[0]

/** Takes the sender's Autocrypt key. Never rejects. */
export function learnAnnouncedKey(
  pid: number,
  accountId: number,
  message: FetchedMail,
  parsed: ParsedMessage,
): Promise<void> {
  const sender = normalizeAddress(senderOf(message, parsed)?.address)
  const receivedAt = new Date(message.internalDate ?? Date.now()).getTime()
  return learnAutocryptKey({ pid, accountId, sender, outerHeaders: parsed.headers, receivedAt })
}

/** Takes the keys that a stored mail encloses, of which the user is told if the mail `isNews`. Never rejects. */
export async function learnEnclosedKeys(
  pid: number,
  message: FetchedMail,
  parsed: KeyImportSource,
  isNews = () => true,
): Promise<void> {
  const from = senderOf(message, parsed)
  const carrier = { pid, sender: normalizeAddress(from?.address), senderName: from?.name, isNews }
  await guarded('autoImportPublicKeysFromMessage failed:', async () =>
    importEnclosedKeys(await keyBlocksOf(parsed), carrier),
  )
}

/** Both. */
export async function learnKeysOfMail(
  pid: number,
  accountId: number,
  message: FetchedMail,
  parsed: KeyImportSource,
): Promise<void> {
  await learnAnnouncedKey(pid, accountId, message, parsed)
  await learnEnclosedKeys(pid, message, parsed)
}

interface KeyCarrier {
  pid: number
  sender: string | null
  senderName: string | undefined
  isNews(): boolean
}

/** They wait for the user's decision. */
async function importEnclosedKeys(
  blocks: Set<string>,
  { pid, sender, senderName, isNews }: KeyCarrier,
): Promise<void> {
  // Tested before anything is stored, so a mail from one of the user's own addresses, or one on
  // hold, leaves neither a record nor a hint.
  if (blocks.size === 0 || getAllOwnAddresses().has(sender ?? '') || syncKeyImportHold(pid)) return

  const stored = await storePublicKeysFromMail(blocks, {
    mailPid: pid,
    fallbackEmail: sender,
    fallbackName: senderName?.trim(),
  })
  for (const { record } of stored.filter(({ inserted }) => inserted)) {
    broadcast('pgp-auto-imported-key', autoImportedKeyPayload(record, 'sync', sender))
    // Asked again for each record, after the store. The broadcast above goes out either way; only
    // the toast depends on the answer.
    if (!isNews()) continue
    const address = record.email ?? record.label ?? record.fingerprint
    broadcast('show-toast', {
      type: 'info',
      title: t('autoImportedKeyHint.title'),
      message: t('autoImportedKeyHint.toastFound', {
        address,
        sender: sender ?? t('autoImportedKeyHint.unknown'),
      }),
    })
  }
}

/** The text counts only when no file holds a key. */
async function keyBlocksOf(parsed: KeyImportSource): Promise<Set<string>> {
  const blocks: string[] = []
  for (const file of [...parsed.attachments, ...(parsed.keyParts ?? [])].filter(mayHoldKey)) {
    // Binary data is accepted only from a file that `isSyncKeyFile` recognises; from others,
    // armored keys alone count.
    const candidates = await extractPublicKeyCandidates(asBuffer(file.content!), {
      allowBinary: isSyncKeyFile(file),
    })
    blocks.push(...candidates.publicArmored)
  }
  if (blocks.length === 0) {
    // The limit is applied before the blocks are split, which bounds that work. One block may
    // yield several keys, so 15 blocks of two keys make 30, and the cut below brings them back to
    // 20.
    const inText = [parsed.text, parsed.html].flatMap(extractArmoredPublicKeyBlocks).slice(0, MAX_KEYS)
    blocks.push(...(await Promise.all(inText.map(separateKeys))).flat())
  }
  // The cut comes before the set drops duplicates, so repeats use up places: 20 blocks with 5
  // repeats among them leave 15.
  return new Set(blocks.slice(0, MAX_KEYS))
}
