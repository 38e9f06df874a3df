import { accountNoticeLabel, type LabelledAccount, signInExpiredToastKey } from './accountLabels.ts'

type NoticeText =
  | 'header.settings'
  | 'settings.items.emailAccounts'
  | 'dialog.authExpired.title'
  | 'dialog.authExpired.message'

interface Services {
  translate: {
    (key: NoticeText): string
    (key: 'dialog.authExpired.messageAccount', params: { account: string; path: string }): string
  }
  /** Runs a query on the main connection. */
  readRows: (sql: string) => unknown[]
}

/** Local Folders never count as a namesake. */
const ACCOUNTS_SQL = `
  SELECT id, name, internal_name, email_address
  FROM mail_accounts
  WHERE account_type IS NULL OR account_type <> 'local'`

let services: Services | null = null

export function provideAccountNotices(provided: Services): void {
  services = provided
}

/** The payload of the `show-toast` event. */
interface Toast {
  type: 'error'
  title: string
  message: string
  /** 0: it stays until the user closes it. */
  timeoutMs: number
  /** A newer toast with the same key takes its place. */
  key: string
}

/** For a sign-in that was refused and must be done again; the label comes from `accountToastLabel`. */
export function signInExpiredToast(accountId: number, accountLabel: unknown): Toast {
  if (!services) throw new Error('The translator has not been provided yet')
  const { translate } = services
  const account = typeof accountLabel === 'string' ? accountLabel.trim() : ''
  const path = `${translate('header.settings')} → ${translate('settings.items.emailAccounts')}`
  return {
    type: 'error',
    title: translate('dialog.authExpired.title'),
    message: account
      ? translate('dialog.authExpired.messageAccount', { account, path })
      : translate('dialog.authExpired.message'),
    timeoutMs: 0,
    key: signInExpiredToastKey(accountId),
  }
}

/** How a toast names an account; the trimmed fallback also when the accounts cannot be read. */
export function accountToastLabel(accountId: number, fallback: unknown): string {
  const label = typeof fallback === 'string' ? fallback.trim() : ''
  try {
    return accountNoticeLabel(accountId, services?.readRows(ACCOUNTS_SQL) as LabelledAccount[], label)
  } catch {
    return label
  }
}
