import { createRequire } from 'node:module'
import type * as Lucide from 'lucide'
import type { MenuIcon } from '#platform/types.ts'

const ICONS = {
  'block-contact': 'UserX',
  'copy-to-mailbox': 'Copy',
  'create-rule': 'Workflow',
  delete: 'Trash2',
  flag: 'Flag',
  forward: 'Forward',
  inbox: 'Inbox',
  'mark-read': 'MailOpen',
  'mark-unread': 'Mail',
  'move-to-archive': 'Archive',
  'move-to-junk': 'OctagonAlert',
  'move-to-mailbox': 'FolderInput',
  note: 'StickyNote',
  open: 'AppWindow',
  pin: 'Pin',
  print: 'Printer',
  redirect: 'CornerUpRight',
  reply: 'Reply',
  'reply-all': 'ReplyAll',
  'save-as': 'Download',
  snooze: 'AlarmClock',
  tag: 'Tag',
  x: 'FlagOff',
} as const satisfies Record<string, keyof typeof Lucide>

export type MenuIconName = keyof typeof ICONS

/** The same drawings as in the pages. The set is large, so it is loaded with the first menu. */
export function getMenuIcon(name: MenuIconName, color?: string): MenuIcon {
  const lucide = createRequire(import.meta.url)('lucide') as typeof Lucide
  return { shapes: lucide[ICONS[name]], color }
}
