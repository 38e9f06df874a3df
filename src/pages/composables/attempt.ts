import { errorMessage } from '#main/foundation/failures.ts'
import { t } from '#pages/i18n.ts'
import { useToast } from './useToast.ts'

/** Tells the user of a failure that the work did not expect. */
export async function attempt(work: () => unknown): Promise<void> {
  try {
    await work()
  } catch (error) {
    console.error('A command failed:', error)
    useToast().error(t('mailCommands.failed'))
  }
}

/** Runs a request, and tells the user why it failed or was refused. */
export async function tellRefusal(request: () => Promise<unknown>): Promise<void> {
  const answer = await request().catch(error => ({ error: errorMessage(error) }))
  if (answer instanceof Object && 'error' in answer) useToast().error(String(answer.error))
}
