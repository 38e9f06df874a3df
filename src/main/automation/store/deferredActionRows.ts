import { prepared } from '#main/database/prepared.ts'
import { db } from '#main/database/sqliteDatabase.ts'

/** What of a mail's rules is still to do; it outlasts the end of the app. */
interface DeferredList<Item> {
  pid: number
  accountId: number
  items: Item[]
}

const KEEP = `
  INSERT OR REPLACE INTO automation_deferred_actions (pid, mail_account_id, items_json)
  VALUES (@pid, @accountId, @items)`

export function keepDeferredActions<Item>({ pid, accountId, items }: DeferredList<Item>): void {
  if (items.length > 0) prepared(db, KEEP).run({ pid, accountId, items: JSON.stringify(items) })
  else prepared(db, 'DELETE FROM automation_deferred_actions WHERE pid = ?').run(pid)
}

/** The oldest mail first, as the rules have taken them. */
const READ = `
  SELECT d.pid, d.mail_account_id AS accountId, items_json FROM automation_deferred_actions d
  LEFT JOIN mails m ON m.pid = d.pid ORDER BY m.date, m.uid`

export function readDeferredActions<Item>(): DeferredList<Item>[] {
  return db
    .prepare<[], { pid: number; accountId: number; items_json: Item[] }>(READ)
    .all()
    .map(({ pid, accountId, items_json }) => ({ pid, accountId, items: items_json }))
}
