/*
 * Reads signature snippets and works out which accounts use them, and for which kinds of message.
 * If any account has signature presets, these alone decide; otherwise each snippet's own account
 * column does. Keys are compared in lower case throughout, since presets and snippets may write
 * them differently.
 */
import type { ParsedSignature, SignatureAssociation } from '../../importModel.ts'
import { fallbackSignatureName } from '../../SignatureText.ts'
import { signsEverything } from '../accountParts.ts'
import { type ForeignDatabase, optionalRows } from '../formats/foreignDatabase.ts'
import { dictionary, isDictionary, scalar, text, uniqueByAddress, verbatim } from '../values.ts'
import { accountAddressesByKey, type Configuration, guid } from './emClientAccounts.ts'

const NO_SNIPPET = '00000000-0000-0000-0000-000000000000'

export function parseSignaturesFromDb(
  db: ForeignDatabase,
  configurations: Configuration[],
): ParsedSignature[] {
  const uses = signatureUsesBySnippet(configurations)
  const addresses = accountAddressesByKey(configurations)
  const rows = optionalRows(
    db,
    'Snippets',
    'SELECT id, uniqueId, name, body, account FROM Snippets WHERE type = 0',
  )
  // Snippets with a blank body are left out.
  return rows
    .filter(({ body }) => text(body))
    .map(({ id, uniqueId, name, body, account }) => {
      // With presets, a snippet that none of them mentions gets no association, whatever its
      // account column says. Without them, the column may hold the key of any configuration or the
      // address itself, hence the fallback to its text.
      const associatedAccounts = uses
        ? uses.get(guid(uniqueId))
        : usesOfAccount(addresses.get(guid(account)) ?? text(account))
      return {
        sourceClient: 'em-client',
        id: scalar(uniqueId) || `emclient-sig-${id}`,
        name: text(name) || fallbackSignatureName(scalar(id)),
        contentHtml: verbatim(body),
        ...(associatedAccounts && { associatedAccounts }),
      }
    })
}

function usesOfAccount(email: string): SignatureAssociation[] | undefined {
  return email.includes('@') ? [signsEverything(email)] : undefined
}

/** Undefined for a profile without presets, where a snippet names its account itself. */
function signatureUsesBySnippet(
  configurations: Configuration[],
): Map<string, SignatureAssociation[]> | undefined {
  // Presets are keyed by address. Entries whose key has no @ or whose value is no dictionary are
  // ignored.
  const presets = configurations
    .filter(({ kind }) => kind === 'Mail')
    .flatMap(({ settings }) => Object.entries(dictionary(settings.SignaturePresets)))
    .filter(([email, preset]) => email.includes('@') && isDictionary(preset))
  if (presets.length === 0) return undefined
  const uses = new Map<string, SignatureAssociation[]>()
  for (const [email, preset] of presets) {
    const slots = ['New', 'Reply', 'Forward'].map(slot => guid(dictionary(preset)[slot]))
    // A snippet in two slots is visited twice. As the flags are taken from all three slots each
    // time, both visits add the same entry: Reply s1 and Forward S1 give two entries, each with
    // reply and forward set.
    for (const id of slots.filter(id => id && id !== NO_SNIPPET)) {
      if (!uses.has(id)) uses.set(id, [])
      uses.get(id)!.push({
        email,
        useForNew: slots[0] === id,
        useForReply: slots[1] === id,
        useForForward: slots[2] === id,
      })
    }
  }
  // Folds those repeats into one entry for each address.
  return new Map([...uses].map(([id, all]) => [id, uniqueByAddress(all)]))
}
