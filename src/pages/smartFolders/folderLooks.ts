/*
 * Maps the icon name stored with a smart folder to its drawing.
 */
import {
  Bell,
  Briefcase,
  FolderSearch,
  Heart,
  type IconNode,
  Plane,
  Receipt,
  ShoppingBag,
  Star,
  Users,
} from 'lucide'
import type { SmartFolder } from '#main/search/saved/channels.ts'

/** By the names under which they are stored. */
export const SMART_FOLDER_ICONS = {
  folder: FolderSearch,
  star: Star,
  work: Briefcase,
  people: Users,
  bill: Receipt,
  shopping: ShoppingBag,
  travel: Plane,
  bell: Bell,
  heart: Heart,
}

export function smartFolderIcon({ icon }: SmartFolder): IconNode {
  // Comparing own entries keeps inherited names such as 'constructor' from matching; an unknown
  // name gets the default folder.
  return Object.entries(SMART_FOLDER_ICONS).find(([name]) => name === icon)?.[1] ?? FolderSearch
}
