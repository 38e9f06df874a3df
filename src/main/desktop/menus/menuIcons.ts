import { createRequire } from 'node:module'
import type { IconNode } from 'lucide'
import type { MenuIcon } from '#platform/types.ts'

/** The files of the set. */
const ICONS = {
  'block-contact': 'user-x',
  'copy-to-mailbox': 'copy',
  'create-rule': 'workflow',
  delete: 'trash',
  flag: 'flag',
  forward: 'forward',
  inbox: 'inbox',
  'mark-read': 'mail-open',
  'mark-unread': 'mail',
  'move-to-archive': 'archive',
  'move-to-junk': 'octagon-exclamation-point',
  'move-to-mailbox': 'folder-input',
  note: 'sticky-note',
  open: 'app-window',
  pin: 'pin',
  print: 'printer',
  redirect: 'corner-up-right',
  reply: 'reply',
  'reply-all': 'reply-all',
  'save-as': 'download',
  snooze: 'alarm-clock',
  tag: 'tag',
  x: 'flag-off',
} as const

export type MenuIconName = keyof typeof ICONS

const require = createRequire(import.meta.url)

/** The same drawings as in the pages. Each is loaded by itself: the whole set would hold up the first menu. */
export function getMenuIcon(name: MenuIconName, color?: string): MenuIcon {
  const { default: shapes } = require(`lucide/dist/esm/icons/${ICONS[name]}.mjs`) as { default: IconNode }
  return { shapes, color }
}
