/*
 * Writes stored keys to armored files, either one to a path the user picks or all of them into a
 * folder. Both ways read the row, open the sealed private part where needed and write through
 * writeOwnerOnlyFile. A closed dialog gives CANCELED, which callers can tell from an error by its
 * `canceled` flag.
 */
import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { defuseDeviceName } from '#main/foundation/fileNames.ts'
import { writeOwnerOnlyFile } from '#main/foundation/ownerOnlyFile.ts'
import { candidateName } from '#main/foundation/uniqueFileName.ts'
import { t } from '#main/i18n/mainI18n.ts'
import { dialogs } from '#platform/dialogs.ts'
import * as keys from './PGPKeyDAO.ts'
import { openPrivateKey } from './sealedSecrets.ts'

const MAX_NAME_LENGTH = 120
const CANCELED = { ok: false, canceled: true } as const

const refused = (error: string) => ({ ok: false as const, error })

function baseName({ label, email, fingerprint }: keys.KeyRow): string {
  const name = (label?.trim() || email || fingerprint).replace(/[^\w.-]+/g, '_')
  return defuseDeviceName(name.slice(0, MAX_NAME_LENGTH))
}

export async function exportKeyToFile(id: number, includePrivate: boolean) {
  const key = keys.getById(id)
  if (!key) return refused(t('mainProcess.pgp.keyNotFound'))
  // Asking for the private part of a public row exports the public key.
  const isPrivate = includePrivate && key.is_private === 1
  const { value: text, unreadable } = isPrivate
    ? openPrivateKey(key)
    : { value: key.armored_key, unreadable: false }
  // Tested before the missing text, so that a key that cannot be opened is not reported as never
  // stored.
  if (unreadable) return refused(t('mainProcess.pgp.privateKeyUnreadable'))
  if (!text)
    return refused(t(isPrivate ? 'mainProcess.pgp.privateKeyNotStored' : 'mainProcess.pgp.noKeyMaterial'))
  const path = await dialogs.showSave({
    title: t(isPrivate ? 'mainProcess.fileDialog.savePrivateKey' : 'mainProcess.fileDialog.savePublicKey'),
    defaultPath: `${baseName(key)}${isPrivate ? '-private' : ''}.asc`,
    filters: [{ name: t('mainProcess.fileDialog.pgpKeyFilter'), extensions: ['asc', 'pgp', 'gpg'] }],
  })
  if (!path) return CANCELED
  await writeOwnerOnlyFile(path, text)
  return { ok: true as const, path }
}

/** No file is replaced: it may hold another key of the same name. */
export async function exportAllKeys() {
  const title = t('mainProcess.fileDialog.chooseKeyBackupFolder')
  const directory = (await dialogs.showOpen({ title, directory: true }))?.[0]
  if (!directory) return CANCELED
  const counts = { exported: 0, unreadable: 0 }
  const write = async (name: string, text: string | null) => {
    if (!text) return
    let attempt = 0
    // Writes are awaited one by one, so two keys with the same base name see each other's files
    // and get different names.
    while (existsSync(join(directory, candidateName(name, attempt)))) attempt++
    await writeOwnerOnlyFile(join(directory, candidateName(name, attempt)), text)
    // Counts files, not keys: an own key with both parts adds two.
    counts.exported++
  }
  const own = keys.listPrivateFingerprints()
  // The public row of an own key is left out, because its private row writes the public part as
  // well.
  for (const key of keys.list().filter(row => row.is_private || !own.has(row.fingerprint))) {
    const secret = openPrivateKey(key)
    // An unreadable private part is counted and does not end the backup; the public part is still
    // written.
    if (secret.unreadable) counts.unreadable++
    await write(`${baseName(key)}-private.asc`, secret.value)
    await write(`${baseName(key)}-public.asc`, key.armored_key)
  }
  return { ok: true as const, directory, ...counts }
}
