/**
 * What hangs off the mails of an account that is removed goes on with the same mails of another one, as after a move to
 * another provider. What no other account has is lost, and the user is told of it first.
 */

/** The newest copy `m` of the mail that the row `owner` names by its identity, in another account; NULL without one. */
export function copyElsewhereSql(
  owner: string,
  column: 'm.pid' | 'm.mail_account_id',
  condition = 'TRUE',
): string {
  return `(
    SELECT ${column} FROM mails AS m
    WHERE m.mail_account_id IN (SELECT id FROM mail_accounts WHERE id <> ${owner}.mail_account_id)
      AND m.mail_identity = ${owner}.identity AND ${condition} ORDER BY m.pid DESC LIMIT 1)`
}
