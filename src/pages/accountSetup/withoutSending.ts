import type { ServerEndpoint } from '#main/accounts/channels.ts'
import { useConfirm } from '#pages/composables/useConfirm.ts'
import { t } from '#pages/i18n.ts'
import { type ConnectionFailure, errorsOf, fieldsOf, hasAnswered } from './serverForm.ts'

/** The incoming server has let the user in: whether they want the account although it can't send yet. */
export function agreesToGoWithoutSending(
  endpoint: ServerEndpoint,
  failure: ConnectionFailure,
): Promise<boolean> {
  const { security, port } = fieldsOf(endpoint)
  const [inWords] = Object.values(errorsOf(failure, { security, port, host: '', username: '', password: '' }))
  // Why a sign-in is refused, only the server knows: some providers have sending switched off.
  const error = (hasAnswered(failure) ? undefined : inWords) ?? failure.error
  return useConfirm().confirm({
    title: t('accountWizard.withoutSendingTitle'),
    message: t('accountWizard.withoutSendingText', {
      host: endpoint.host,
      error: /[.!?。]$/.test(error.trim()) ? error.trim() : `${error.trim()}.`,
    }),
    confirmLabel: t('accountWizard.withoutSending'),
  })
}
