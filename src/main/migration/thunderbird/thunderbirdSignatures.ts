/*
 * Gathers the signatures of the identities in a profile, each from the text in the preferences and
 * from a file. Both go through the same offer step, which merges equal content into one signature
 * and adds the address of an identity that signs with it. The map shared by all identities
 * therefore decides how many signatures come out, in the order they were first met.
 */
import { existsSync } from 'node:fs'
import { basename } from 'node:path'
import { percentDecoded } from '#main/foundation/percentDecoded.ts'
import type { ParsedSignature } from '../importModel.ts'
import { fallbackSignatureName, firstOutside, signatureContent, signatureOfFile } from '../SignatureText.ts'
import type { ClientId } from '../shared/clients.ts'
import { getIdentities, type PrefRecord, type Prefs, pathFromProfile, prefText } from './PrefsJsParser.ts'

/** An identity's text and its file are both offered; only the one that it signs with names its address. */
export function parseSignatures(
  profilePath: string,
  prefs: Prefs,
  sourceClient: ClientId,
  warnings: string[],
): ParsedSignature[] {
  const byContent = new Map<string, ParsedSignature>()
  for (const [identityId, identity] of getIdentities(prefs)) {
    const email = prefText(identity.useremail)
    const offer = (id: string, name: string, contentHtml: string, isActive: boolean, outside = {}) => {
      // Equal content keeps the id and name of its first offer. As the text is offered before the
      // file, a file with the same content adds no second entry but can still add the address.
      const key = contentHtml.trim()
      if (!key) return
      const signature = byContent.get(key) ?? { sourceClient, id, name, contentHtml, ...outside }
      byContent.set(key, signature)
      // An address is listed once per signature; if two identities share it, the reply and forward
      // settings of the first stay.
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
    const text = signatureContent(prefText(identity.htmlSigText), identity.htmlSigFormat === true)
    offer(
      `thunderbird-sig-${identityId}`,
      email || prefText(identity.fullName).trim() || fallbackSignatureName(identityId.slice('id'.length)),
      text.contentHtml,
      !signsWithFile,
      firstOutside(profilePath, text.pictures),
    )
    const path = signatureFileOf(profilePath, identity)
    const { contentHtml, pictures } = signatureOfFile(path, warnings)
    if (contentHtml)
      offer(
        `thunderbird-sig-file-${identityId}`,
        email ? `${email} (${basename(path)})` : basename(path),
        contentHtml,
        signsWithFile,
        firstOutside(profilePath, [path, ...pictures]),
      )
  }
  return [...byContent.values()]
}

/** Empty for an identity without one. A profile that was moved keeps the whole path of the old place. */
function signatureFileOf(profilePath: string, identity: PrefRecord): string {
  const beside = pathFromProfile(profilePath, identity['sig_file-rel'])
  if (beside && existsSync(beside)) return beside
  const location = prefText(identity.sig_file)
  return location.startsWith('file://') ? percentDecoded(location.slice('file://'.length)) : location
}
