import { existsSync } from 'node:fs'
import { basename } from 'node:path'
import { orElse, readBoundedText } from '../detection/fileProbes.ts'
import type { ParsedSignature } from '../importModel.ts'
import {
  fallbackSignatureName,
  firstOutside,
  isPasswordStore,
  plainTextSignatureToHtml,
  signatureFileKind,
  withPicturesInside,
} from '../SignatureText.ts'
import type { ClientId } from '../shared/clients.ts'
import { getIdentities, type PrefRecord, type Prefs, pathFromProfile, prefText } from './PrefsJsParser.ts'

const SIGNATURE_MAX_BYTES = 4 * 1024 * 1024

/** An identity's text and its file are both offered; only the one that it signs with names its address. */
export function parseSignatures(
  profilePath: string,
  prefs: Prefs,
  sourceClient: ClientId,
): ParsedSignature[] {
  const byContent = new Map<string, ParsedSignature>()
  for (const [identityId, identity] of getIdentities(prefs)) {
    const email = prefText(identity.useremail)
    const offer = (id: string, name: string, contentHtml: string, isActive: boolean, outside = {}) => {
      const key = contentHtml.trim()
      if (!key) return
      const signature = byContent.get(key) ?? { sourceClient, id, name, contentHtml, ...outside }
      byContent.set(key, signature)
      if (!isActive || !email || signature.associatedAccounts?.some(other => other.email === email)) return
      signature.associatedAccounts ??= []
      signature.associatedAccounts.push({
        email,
        useForNew: true,
        useForReply: identity.sig_on_reply !== false,
        useForForward: identity.sig_on_fwd !== false,
      })
    }
    const signsWithFile = identity.attach_signature === true
    const written = prefText(identity.htmlSigText)
    const text =
      identity.htmlSigFormat === true
        ? withPicturesInside(written)
        : { html: plainTextSignatureToHtml(written), files: [] }
    offer(
      `thunderbird-sig-${identityId}`,
      email || prefText(identity.fullName).trim() || fallbackSignatureName(identityId.slice('id'.length)),
      text.html,
      !signsWithFile,
      firstOutside(profilePath, text.files),
    )
    const file = orElse(() => readSignatureFile(signatureFileOf(profilePath, identity)), undefined)
    if (file)
      offer(
        `thunderbird-sig-file-${identityId}`,
        email ? `${email} (${file.name})` : file.name,
        file.html,
        signsWithFile,
        firstOutside(profilePath, [file.path, ...file.files]),
      )
  }
  return [...byContent.values()]
}

/** A profile that was moved keeps the whole path of the old place. */
function signatureFileOf(profilePath: string, identity: PrefRecord): string {
  const beside = pathFromProfile(profilePath, identity['sig_file-rel'])
  if (beside && existsSync(beside)) return beside
  const location = prefText(identity.sig_file)
  return location.startsWith('file://') ? decodeURIComponent(location.slice('file://'.length)) : location
}

function readSignatureFile(path: string) {
  const [name, kind] = [basename(path), signatureFileKind(path)]
  if (!path.trim() || kind === 'image' || isPasswordStore(path)) return undefined
  const content = readBoundedText(path, SIGNATURE_MAX_BYTES)
  const signature =
    kind === 'html'
      ? withPicturesInside(content, path)
      : { html: plainTextSignatureToHtml(content), files: [] }
  return { path, name, ...signature }
}
