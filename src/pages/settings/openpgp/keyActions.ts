import type { PgpKey } from '#main/openpgp/channels.ts'
import { trustOf } from '#main/openpgp/shared/keyState.ts'
import { confirmDanger, useConfirm } from '#pages/composables/useConfirm.ts'
import { useToast } from '#pages/composables/useToast.ts'
import { t } from '#pages/i18n.ts'
import { confirmKey } from '#pages/reading/notices/senderKeys.ts'

export interface KeyAction {
  label: string
  run(): Promise<unknown>
}

export const action = (isOffered: boolean, label: string, run: KeyAction['run']): KeyAction[] =>
  isOffered ? [{ label, run }] : []

async function telling(success: string, request: Promise<{ ok: boolean }>) {
  const answer = await request
  if (answer.ok) useToast().success(success)
  return answer
}

/** What can be done with a key, in the groups of its menu. */
export function keyActions(key: PgpKey): KeyAction[][] {
  const { pgpAPI } = window
  const { id, is_private: isOwn, fingerprint } = key
  const trust = trustOf(key)
  const setTrust = (status: 'trusted' | 'pending' | 'rejected') => () => pgpAPI.setTrustStatus({ id, status })
  return [
    [
      ...action(isOwn && !key.is_primary && key.mail_account_id !== null, t('pgpSettings.makePrimary'), () =>
        pgpAPI.setPrimary(id),
      ),
      ...action(key.is_passphrase_protected && !key.passphrase_stored, t('pgpSettings.storePassphrase'), () =>
        storePassphrase(key),
      ),
      ...action(trust !== 'trusted' && !key.is_revoked, t('reading.keys.confirm'), () => confirmKey(key)),
      ...action(!isOwn && trust === 'trusted', t('pgpSettings.keep'), () =>
        telling(t('pgpSettings.kept'), pgpAPI.keepConfirmedKey(id)),
      ),
      ...action(!isOwn && trust === 'trusted', t('pgpSettings.withdraw'), setTrust('pending')),
    ],
    [
      ...action(true, t('pgpSettings.revalidate'), () =>
        telling(t('pgpSettings.revalidated'), pgpAPI.revalidateKey(id)),
      ),
      ...action(!isOwn, t('pgpSettings.refresh'), () =>
        telling(t('pgpSettings.refreshed'), pgpAPI.refreshKeyFromKeyserver({ fingerprint })),
      ),
      ...action(true, t('pgpSettings.exportPublic'), () =>
        telling(t('pgpSettings.exported'), pgpAPI.exportKeyToFile({ id })),
      ),
      ...action(isOwn, t('pgpSettings.exportPrivate'), () =>
        telling(t('pgpSettings.exportedPrivate'), pgpAPI.exportKeyToFile({ id, includePrivate: true })),
      ),
    ],
    [
      ...action(trust !== 'rejected', t('reading.keys.reject'), setTrust('rejected')),
      ...action(true, t('common.delete'), () => deleteKey(key)),
    ],
  ]
}

async function storePassphrase({ id, passphrase_hint: hint }: PgpKey): Promise<unknown> {
  const passphrase = await useConfirm().prompt({
    title: t('reading.crypto.passphraseTitle'),
    message: [t('pgpSettings.rememberHelp'), hint && t('pgpSettings.hintIs', { hint })]
      .filter(Boolean)
      .join(' '),
    inputType: 'password',
    confirmLabel: t('common.save'),
  })
  return passphrase && window.pgpAPI.storePassphrase({ id, passphrase })
}

async function deleteKey({ id, is_private, label, key_id }: PgpKey): Promise<unknown> {
  const isConfirmed = await confirmDanger(
    t('pgpSettings.deleteTitle', { name: label ?? key_id }),
    t(is_private ? 'pgpSettings.deleteOwn' : 'pgpSettings.deleteOther'),
  )
  return isConfirmed && window.pgpAPI.deleteKey(id)
}

export async function exportAllKeys(): Promise<unknown> {
  const answer = await window.pgpAPI.exportAllKeys()
  if (!answer.ok) return answer
  useToast().success(t('pgpSettings.exportedAll', { count: answer.exported, folder: answer.directory }))
  if (answer.unreadable > 0) useToast().warning(t('pgpSettings.notExported', { count: answer.unreadable }))
  return answer
}
