/*
 * Reads Mail's signatures and links each to the addresses of the accounts that use it. One list
 * names the signatures, a map tells which account uses which, and the content of each lies in a
 * file of its own named after its id. The map is resolved to addresses first; then every distinct
 * signature is loaded, turned into HTML and joined with its users. A signature without readable
 * content is left out.
 */
import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { percentDecoded } from '#main/foundation/percentDecoded.ts'
import { decodeAttachmentText } from '#main/mime/content/CharsetDecode.ts'
import { embedCidImages, withoutCidsMarkers } from '#main/mime/EmbeddedCidImages.ts'
import { allParts, entityBytes, fieldOf, partContent, splitSource } from '#main/mime/parts/splitSource.ts'
import { decodeQuotedPrintable } from '#main/mime/raw/MimeRaw.ts'
import type { ParsedAccount, ParsedSignature } from '../../importModel.ts'
import { fallbackSignatureName, plainTextSignatureToHtml } from '../../SignatureText.ts'
import { signsEverything } from '../accountParts.ts'
import { isPlainName, MAX_SIGNATURE_BYTES, orWarning, readFileInside } from '../profileFiles.ts'
import { dictionary, list, text, uniqueBy, uniqueByAddress } from '../values.ts'
import { accountOfEntry } from './accountStores.ts'
import { type AppleMailScan, listAt, plistAt } from './mailFiles.ts'

/** The signatures of a `Signatures` folder, each with the scanned accounts that use it. */
export function parseSignatures(
  folder: string,
  accounts: ParsedAccount[],
  scan: AppleMailScan,
): ParsedSignature[] {
  // The position is taken before duplicates and unreadable signatures are removed, so a fallback
  // name follows the order in the file, starting at 1.
  const entries = list(listAt(join(folder, 'AllSignatures.plist'), scan)).map((entry, index) => {
    const sigInfo = dictionary(entry)
    return { sigInfo, id: text(sigInfo.SignatureUniqueId), position: index + 1 }
  })
  const accountMap = dictionary(plistAt(join(folder, 'AccountsMap.plist'), scan))
  const users = Object.entries(accountMap).map(([identifier, value]) => {
    const { AccountURL, Signatures } = dictionary(value)
    return { email: signatureAccountAddress(identifier, text(AccountURL), accounts), ids: list(Signatures) }
  })

  return uniqueBy(entries, ({ id }) => id).flatMap(({ sigInfo, id, position }): ParsedSignature | [] => {
    // The id becomes part of a file name in `readSignature`, so it has to pass as a plain name
    // before any path is built.
    const contentHtml = isPlainName(id) && readSignature(folder, id, scan)
    if (!contentHtml) return []
    // Several entries of the map can lead to one address, which is then listed once. Entries whose
    // account stayed unclear have an empty address and fall out.
    const associatedAccounts = uniqueByAddress(
      users.filter(({ email, ids }) => email && ids.includes(id)),
    ).map(({ email }) => signsEverything(email))
    return {
      sourceClient: 'apple-mail',
      id,
      name: text(sigInfo.SignatureName) || fallbackSignatureName(position),
      contentHtml,
      ...(associatedAccounts.length > 0 && { associatedAccounts }),
    }
  })
}

function readSignature(folder: string, id: string, { warnings }: AppleMailScan): string {
  const name = `${id}.mailsignature`
  const path = join(folder, name)
  const content =
    existsSync(path) && orWarning(warnings, name, () => readFileInside(folder, path, MAX_SIGNATURE_BYTES))
  return content ? parseMailSignatureFile(content) : ''
}

/** A signature with pictures is a multipart. Here they are part of its text. */
function parseMailSignatureFile(file: Buffer): string {
  const parts = allParts(splitSource(file))
  // The outer list sets the preference: HTML is taken over plain text even when the plain part
  // comes first in the file.
  const text = ['text/html', 'text/plain'].flatMap(
    type => parts.find(({ contentType }) => contentType.value === type) ?? [],
  )[0]
  // A file with a single part already has the layout that `parseSignatureText` expects, so it is
  // passed whole.
  if (parts.length === 1 || !text) return parseSignatureText(file)
  const pictures = parts.map(part => ({
    cid: fieldOf(part, 'content-id'),
    contentType: part.contentType.value,
    content: partContent(file, part),
  }))
  // `parseSignatureText` needs the part's headers along with its body, since it takes encoding and
  // charset from them and gives the empty text if no blank line is found.
  return withoutCidsMarkers(
    embedCidImages(parseSignatureText(entityBytes(file, text)), pictures, () => true) ?? '',
  )
}

/** Headers, a blank line and the text, which is HTML unless the headers say otherwise. */
function parseSignatureText(content: Buffer): string {
  // Latin-1 gives one character for each byte, so the match index is also a valid byte offset for
  // `subarray`. With headers of 40 bytes and a CRLF blank line of 4, the body starts at byte 44.
  const headersEnd = /\r?\n\r?\n/.exec(content.toString('latin1'))
  if (!headersEnd) return ''
  const headers = content.toString('latin1', 0, headersEnd.index)
  const body = content.subarray(headersEnd.index + headersEnd[0].length)
  const bytes = /quoted-printable/i.test(headers) ? decodeQuotedPrintable(body) : body
  // Quoted-printable stands for bytes, so it must be undone before the charset is applied. An
  // equals sign left at the very end is cut off.
  const text = decodeAttachmentText(bytes, /charset="?([^\s";]+)/i.exec(headers)?.[1]).replace(/=\s*$/, '')
  return /content-type:\s*text\/plain/i.test(headers) ? plainTextSignatureToHtml(text) : text
}

/** Empty unless exactly one account is meant. The URL names a login and a host, not an address. */
function signatureAccountAddress(identifier: string, accountUrl: string, accounts: ParsedAccount[]): string {
  const wanted = identifier.toUpperCase()
  // Accounts from the database match by the identifier in their raw data, those from older lists
  // by their id. Both comparisons ignore case.
  const named = accountOfEntry(wanted, accounts) ?? accounts.find(({ id }) => id.toUpperCase() === wanted)
  if (named) return named.email
  // The login ends at the first at sign, so one inside it has to be percent-encoded, and is
  // decoded for the comparison below. The host stops before a port.
  const [, login, host] = /^[a-z\d+.-]+:\/\/([^@/]+)@([^/:]+)/i.exec(accountUrl) ?? []
  if (!login || !host) return ''
  const matching = accounts.filter(
    ({ incomingServer: { username, hostname } }) =>
      username === percentDecoded(login) && hostname.toLowerCase() === host.toLowerCase(),
  )
  // Two accounts with the same login and host leave it open which is meant, so neither is chosen.
  return matching.length === 1 ? matching[0]!.email : ''
}
