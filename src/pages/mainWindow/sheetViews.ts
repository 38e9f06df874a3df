import { CloudUpload, type IconNode, Newspaper, Paperclip } from 'lucide'
import { type Component, defineAsyncComponent, shallowRef } from 'vue'
import type { MessageKey } from '#main/i18n/mainI18n.ts'
import { waitingCount } from './outbox/waitingWork.ts'

/** A view that takes the place of list and reading pane. */
export interface SheetView {
  id: string
  label: MessageKey
  icon: IconNode
  view: Component
  /** The number beside its name. */
  count?(): number
}

/** The group at the foot of the sidebar. */
export const SHEET_VIEWS: readonly SheetView[] = [
  {
    id: 'outbox',
    label: 'outboxPanel.title',
    icon: CloudUpload,
    view: defineAsyncComponent(() => import('./outbox/OutboxPanel.vue')),
    count: () => waitingCount.value,
  },
  {
    id: 'attachments',
    label: 'attachmentManagement.title',
    icon: Paperclip,
    view: defineAsyncComponent(() => import('#pages/attachments/AttachmentsView.vue')),
  },
  {
    id: 'newsletters',
    label: 'newsletters.title',
    icon: Newspaper,
    view: defineAsyncComponent(() => import('#pages/newsletters/NewslettersView.vue')),
  },
]

/** Null while the sheet shows mail. */
export const openedSheet = shallowRef<SheetView | null>(null)

export function openSheet(id: string): void {
  openedSheet.value = SHEET_VIEWS.find(sheet => sheet.id === id) ?? null
}
