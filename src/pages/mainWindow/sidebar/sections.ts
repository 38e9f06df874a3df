/*
 * Builds the sidebar as a list of sections, each with an optional account head and a flat list of
 * rows. Accounts, tags, counts and settings flow through small computeds into one computed list:
 * combined views, accounts, flags and tags, saved searches, and sheets. Rows hold functions in
 * place of values, so a count is read where the row is drawn and does not rebuild the list.
 * Collapsing writes ids to two settings, and the computeds that read them drop or restore the rows
 * below. Folder rows and account lists are cached per record in weak maps, which makes the
 * identity of those records matter.
 */
import type { IconNode } from 'lucide'
import { type ComputedRef, computed } from 'vue'
import type { AccountRecord, FolderRecord } from '#main/accounts/channels.ts'
import { accountDisplayName } from '#main/foundation/addresses/accountLabels.ts'
import { FLAG_COLOR_META, FLAG_COLORS, type FlagColor } from '#main/foundation/flags/flagColors.ts'
import type { MailTag } from '#main/foundation/records/MailTag.ts'
import { tagSettings } from '#main/tags/settings.ts'
import { triageSettings } from '#main/triage/settings.ts'
import { problemText } from '#pages/composables/problemText.ts'
import { keepUnchanged } from '#pages/composables/unchangedRecords.ts'
import { useMailAccounts } from '#pages/composables/useMailAccounts.ts'
import { useQuery } from '#pages/composables/useQuery.ts'
import { useSetting } from '#pages/composables/useSetting.ts'
import { type FolderNode, folderLabel, folderRole, folderTree, holdsMail } from '#pages/folders/folderTree.ts'
import { t } from '#pages/i18n.ts'
import { savedEntries } from '#pages/search/savedInSidebar.ts'
import { accountSyncFailure } from '../header/syncState.ts'
import { openView } from '../navigation.ts'
import { sidebarSettings } from '../settings.ts'
import { openSheet, SHEET_VIEWS } from '../sheetViews.ts'
import {
  COMBINED_NAMES,
  type CombinedName,
  combinedView,
  countIn,
  flaggedView,
  folderView,
  type MailView,
  tagView,
} from '../views.ts'
import { showFolderMenu, showTagMenu } from './sidebarMenus.ts'

/** Its functions are called by its row alone, so that a new count, say, draws no other row. */
export interface SidebarEntry {
  id: string
  label(): string
  icon: IconNode
  color?: string
  /** The color draws the icon's lines and does not fill it. */
  isOutlined?: boolean
  count(): number
  /** The count is one of unread mail that asks to be read. */
  countsUnread?: boolean
  /**
   * Number of ancestors for a folder row, 1 for a color or tag below its parent. Just rows at
   * depth 0 among the folders can be dragged.
   */
  depth?: number
  /** Set for a row with rows below it. */
  isExpanded?(): boolean
  /**
   * Absent for sheets, which therefore take no dropped mails.
   */
  view?: MailView
  folder?: FolderRecord
  /** For a row that changes places with the others of its list. */
  order?: { list: string; place: number; shift(by: number): unknown }
  open(): void
  showMenu?(): Promise<void>
}

interface SidebarSection {
  id: string
  /**
   * Present for accounts alone. An undefined isExpanded means that the account has no folders to
   * fold away.
   */
  head?: { account: AccountRecord; name: string; unread(): number; problem?: string; isExpanded?: boolean }
  entries: SidebarEntry[]
}

/** The rows of the sidebar, from top to bottom. */
export function useSidebarSections() {
  const { accounts, problems } = useMailAccounts()
  const collapsedAccounts = useSetting(sidebarSettings.collapsedAccounts)
  const collapsedFolders = useSetting(sidebarSettings.collapsedFolders)
  const showsTags = useSetting(tagSettings.enabled)
  // Names listed here follow their setting; the other combined views follow the number of
  // accounts.
  const switches: Partial<Record<CombinedName, { value: boolean }>> = {
    snoozed: useSetting(triageSettings.snoozeEnabled),
    'follow-ups': useSetting(triageSettings.followUpEnabled),
    notes: useSetting(triageSettings.notesEnabled),
  }

  const { data: tags } = useQuery(
    async (): Promise<readonly MailTag[]> => {
      // The await has to come before tags is read: the loader belongs to the statement that
      // declares tags, which may not be finished when it is first called.
      const fresh = await window.mailtagAPI.getAllMailTags()
      return keepUnchanged(tags.value, fresh)
    },
    { staleOn: ['mail-tags-updated', 'refresh-all-mail-data-from-db'], initial: [] },
  )
  // No initial value is given, so counts stays undefined until the first answer. The marks section
  // uses that to tell "not loaded" from "zero".
  const { data: counts } = useQuery(() => window.emailAPI.getAllSidebarCounts(), {
    staleOn: [
      'sidebar-counts-changed',
      'refresh-all-mail-data-from-db',
      'mail-deleted',
      'mail-tags-updated',
      'mail-note-updated',
      'snooze-state-changed',
      'follow-up-state-changed',
    ],
  })

  // Counts that come from the sidebar query and not from adding up folders.
  const ownCounts: Partial<Record<CombinedName, () => number | undefined>> = {
    snoozed: () => counts.value?.snoozedCount,
    'follow-ups': () => counts.value?.followUpCount,
    notes: () => counts.value?.notesCount,
  }

  function combinedEntry(name: CombinedName): SidebarEntry {
    const view = combinedView(name)
    const countOwn = ownCounts[name]
    return viewEntry(view, {
      // The fallback to 0 belongs to a count that has not loaded; it must not fall back to the
      // folder sum, which counts something else.
      count: () => (countOwn ? (countOwn() ?? 0) : countIn(view, counterOf(view))),
      countsUnread: name === 'inbox',
    })
  }

  // Keyed by the record object, so a folder that arrives as a new object gets a new entry, and
  // entries of dropped records can be collected.
  const folderEntries = new WeakMap<FolderRecord, SidebarEntry>()

  /** A folder keeps its entry until it changes itself or its place in the tree: there may be hundreds. */
  function folderEntry({ folder, ancestors, hasChildren }: FolderNode): SidebarEntry {
    const depth = ancestors.length
    const kept = folderEntries.get(folder)
    // Depth and the presence of children are fixed in an entry when it is built, so a change in
    // either needs a new one. Whether the row is open is read afresh through isExpanded and does
    // not.
    if (kept?.depth === depth && (kept.isExpanded !== undefined) === hasChildren) return kept
    const view = folderView(folder)
    const entry = viewEntry(view, {
      folder,
      depth,
      // The functions here close over this very record, which is why the cache must not hand the
      // entry to another.
      label: () => folderLabel(folder),
      showMenu: () => showFolderMenu(folder),
      count: () => folder[counterOf(view)] ?? 0,
      countsUnread: !['drafts', 'junk', 'trash'].includes(view.role!),
      isExpanded: hasChildren ? () => isOpen(folder.id) : undefined,
      ...(!holdsMail(folder) && { open: () => collapseEntry(folder.id, isOpen(folder.id)) }),
    })
    // Above, a folder that holds no mail gets its own open, which toggles the row: an open one
    // passes true and collapses, a closed one passes false and unfolds.
    folderEntries.set(folder, entry)
    return entry
  }

  // One computed per account record, so a change in one account leaves the finished lists of the
  // others alone.
  const entriesOf = new WeakMap<AccountRecord, ComputedRef<SidebarEntry[]>>()

  function accountEntries(account: AccountRecord): SidebarEntry[] {
    const kept =
      entriesOf.get(account) ??
      computed(() =>
        folderTree(account)
          .filter(({ ancestors }) => ancestors.every(isOpen))
          .map(folderEntry),
      )
    entriesOf.set(account, kept)
    return kept.value
  }

  function accountSection(account: AccountRecord): SidebarSection {
    // Accounts are open unless listed, so a new account starts expanded.
    const isExpanded =
      account.mailboxes.length > 0 ? !collapsedAccounts.value.includes(account.id) : undefined
    // A known account problem takes precedence over a failed sync in the head.
    const problem = problems.value.get(account.id)
    const inbox = account.mailboxes.find(folder => folderRole(folder) === 'inbox')
    return {
      id: `account-${account.id}`,
      head: {
        account,
        isExpanded,
        name: accountDisplayName(account),
        unread: () => inbox?.amountUnseen ?? 0,
        problem: problem ? problemText(problem) : accountSyncFailure.value.get(account.id),
      },
      entries: isExpanded ? accountEntries(account) : [],
    }
  }

  /** Nothing without rows below it. */
  function withChildren(parent: MailView, count: () => number, children: SidebarEntry[]): SidebarEntry[] {
    if (children.length === 0) return []
    // Views share the list of collapsed ids with the folders.
    const isExpanded = () => isOpen(parent.id)
    return [viewEntry(parent, { count, isExpanded }), ...(isExpanded() ? children : [])]
  }

  const countOfColor = (color: FlagColor) => counts.value?.flaggedByColor[color] ?? 0
  // Each color has its own yes-or-no computed. A count that goes from 3 to 4 leaves isUsed true,
  // so the color rows depend on a color appearing or vanishing, not on its number.
  const usedColors = FLAG_COLORS.map(color => ({ color, isUsed: computed(() => countOfColor(color) > 0) }))
  const colorEntries = computed(() =>
    usedColors
      .filter(({ isUsed }) => isUsed.value)
      .map(({ color }) =>
        viewEntry(flaggedView(color), {
          count: () => countOfColor(color),
          color: FLAG_COLOR_META[color].hex,
          depth: 1,
        }),
      ),
  )
  const tagEntries = computed(() =>
    (showsTags.value ? tags.value : []).map(tag =>
      viewEntry(tagView(tag), {
        count: () => counts.value?.tagCountsById[tag.id] ?? 0,
        color: `#${tag.color_hex}`,
        showMenu: () => showTagMenu(tag),
        depth: 1,
      }),
    ),
  )
  // Stands between counts and marks, so that marks follows whether counts exist and not each new
  // set of them.
  const isCounted = computed(() => counts.value !== undefined)
  const marks = computed(() => {
    // Until the counts are there, unused colors cannot be told from used ones, so the whole
    // section waits.
    if (!isCounted.value) return []
    return [
      ...withChildren(flaggedView(), () => counts.value?.flaggedTotal ?? 0, colorEntries.value),
      ...withChildren(tagView(), () => counts.value?.tagsTotal ?? 0, tagEntries.value),
    ]
  })
  /** Those of one account would only repeat its folders, but for the list that the app starts with. */
  const combined = computed(() =>
    COMBINED_NAMES.filter(
      name => switches[name]?.value ?? (name === 'inbox' || accounts.value.length > 1),
    ).map(combinedEntry),
  )
  const saved = computed(savedEntries)
  const sheets = computed(sheetEntries)
  // The array's order is the order on the screen. Sections without rows vanish, but an account
  // keeps its head even when it is collapsed or empty.
  const sections = computed((): SidebarSection[] =>
    [
      { id: 'combined', entries: combined.value },
      ...accounts.value.map(accountSection),
      { id: 'marks', entries: marks.value },
      { id: 'saved', entries: saved.value },
      { id: 'sheets', entries: sheets.value },
    ].filter(({ head, entries }: SidebarSection) => head || entries.length > 0),
  )

  // Stands below its users: they call it from functions and computeds that first run after the
  // setup. Reading one of those computeds further up would fail.
  const isOpen = (id: string) => !collapsedFolders.value.includes(id)

  function collapseEntry(id: string, isCollapsed: boolean): void {
    collapsedFolders.value = withMember(collapsedFolders.value, id, isCollapsed)
  }

  function collapseAccount(id: number, isCollapsed: boolean): void {
    collapsedAccounts.value = withMember(collapsedAccounts.value, id, isCollapsed)
  }

  return { sections, collapseAccount, collapseEntry }
}

/**
 * The details are spread last, so a caller can replace the label or the open function taken from
 * the view.
 */
function viewEntry(view: MailView, details: Partial<SidebarEntry> & { count(): number }): SidebarEntry {
  return { id: view.id, label: view.label, icon: view.icon, view, open: () => openView(view), ...details }
}

function sheetEntries(): SidebarEntry[] {
  return SHEET_VIEWS.filter(sheet => sheet.isOffered?.() ?? true).map(({ id, label, icon, count }) => ({
    id,
    icon,
    // Translated on each call, not once when the row is built.
    label: () => t(label),
    count: () => count?.() ?? 0,
    open: () => openSheet(id),
  }))
}

/** Every draft waits for the user, read or not. */
const counterOf = ({ role }: MailView) => (role === 'drafts' ? 'amountMessages' : 'amountUnseen')

/**
 * Takes the member out before adding it, so it never appears twice: 5 added to [5, 3] gives [3,
 * 5], and removed gives [3]. The result is a new array, and the stored one stays untouched.
 */
function withMember<T>(list: readonly T[], member: T, isIn: boolean): T[] {
  return [...list.filter(other => other !== member), ...(isIn ? [member] : [])]
}
