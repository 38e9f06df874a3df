import { errorMessage } from '#main/foundation/failures.ts'
import type { TestResult } from '../channels.ts'
import type { Grant } from '../configs.ts'
import {
  type ActionContext,
  type IntegrationActionResult,
  type IntegrationProvider,
  notSetUp,
} from '../provider.ts'

/** A service at which a mail becomes a card, task, issue or page. Its calls throw what went wrong. */
export interface TaskService extends IntegrationProvider {
  /** The description that its settings ask for: a rule sends it, the dialog shows it first. */
  describeMail(context: ActionContext): Promise<string>
  testConnection(): Promise<ConnectionTest>
}

type ConnectionTest = TestResult & { userName?: string }

export async function testWithToken(
  serviceName: string,
  token: string | undefined,
  test: (token: string) => Promise<ConnectionTest>,
): Promise<ConnectionTest> {
  if (!token)
    return { success: false, message: `Not authenticated. Please connect your ${serviceName} account first.` }
  return test(token).catch(error => ({ success: false, message: errorMessage(error) }))
}

/** A connection that the user has not ended has lost its token with a restored backup, and is expected back. */
export function notSignedIn(serviceName: string, { connectionId }: Partial<Grant>): IntegrationActionResult {
  return { ...notSetUp(`${serviceName} is not authenticated`), isUnsent: Boolean(connectionId) }
}

export function connectedAs(userName: string | undefined): ConnectionTest {
  userName ||= 'Connected'
  return { success: true, message: `Connected as ${userName}`, userName }
}
