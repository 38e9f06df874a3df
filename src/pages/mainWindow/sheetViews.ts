/*
 * Lists the views that can replace the mail list and reading pane, and holds which of them is
 * open. The sidebar turns SHEET_VIEWS into rows in the order given here, and a click on a row
 * calls openSheet with the entry's id. That puts the whole entry into openedSheet, whose component
 * can then be drawn. The components are loaded through dynamic imports, so listing a view here
 * does not load its code.
 */
import { ChartColumn, CloudUpload, type IconNode, LayoutDashboard, Newspaper, Paperclip, Users } from 'lucide'
import { type Component, defineAsyncComponent, shallowRef } from 'vue'
import type { MessageKey } from '#main/i18n/mainI18n.ts'
import { searchSettings } from '#main/search/settings.ts'
import { useSetting } from '#pages/composables/useSetting.ts'
import { waitingCount } from './outbox/waitingWork.ts'

/** A view that takes the place of list and reading pane. */
interface SheetView {
  /**
   * Has to be unique among the sheets, since openSheet takes the first match.
   */
  id: string
  label: MessageKey
  icon: IconNode
  view: Component
  /** The number beside its name. */
  count?(): number
  /**
   * Left out, the view is offered. It is a function so that whoever calls it in a computed follows
   * the setting behind it.
   */
  isOffered?(): boolean
}

/** The group at the foot of the sidebar. */
export const SHEET_VIEWS: readonly SheetView[] = [
  {
    id: 'outbox',
    label: 'outboxPanel.title',
    icon: CloudUpload,
    view: defineAsyncComponent(() => import('./outbox/OutboxPanel.vue')),
    // Read inside a function, so the total is tracked by the row that shows it and not fixed when
    // this list is built.
    count: () => waitingCount.value,
  },
  {
    id: 'dashboard',
    label: 'dashboard.title',
    icon: LayoutDashboard,
    view: defineAsyncComponent(() => import('#pages/overview/DashboardView.vue')),
  },
  {
    id: 'statistics',
    label: 'statistics.title',
    icon: ChartColumn,
    view: defineAsyncComponent(() => import('#pages/overview/StatisticsView.vue')),
    isOffered: () => useSetting(searchSettings.statisticsEnabled).value,
  },
  {
    id: 'contacts',
    label: 'contactManagement.title',
    icon: Users,
    view: defineAsyncComponent(() => import('#pages/contacts/ContactsView.vue')),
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
  // An id that no sheet has gives null, which closes the open sheet and brings the mail back.
  openedSheet.value = SHEET_VIEWS.find(sheet => sheet.id === id) ?? null
}
