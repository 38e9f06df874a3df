import {
  Bell,
  BookOpen,
  DatabaseBackup,
  EyeOff,
  FileBadge,
  type IconNode,
  Keyboard,
  KeyRound,
  List,
  Mail,
  Palette,
  Plug,
  Search,
  ShieldCheck,
  SlidersHorizontal,
  SquarePen,
  Tag,
  Users,
  Volume2,
  Workflow,
} from 'lucide'
import { type Component, defineAsyncComponent, h } from 'vue'
import type { MessageKey } from '#main/i18n/mainI18n.ts'
import AppearancePage from './AppearancePage.vue'
import AccountsPage from './accounts/AccountsPage.vue'
import ContactsPage from './ContactsPage.vue'
import DataPage from './DataPage.vue'
import GeneralPage from './GeneralPage.vue'
import IntegrationsPage from './IntegrationsPage.vue'
import LibraryPage from './library/LibraryPage.vue'
import { LIBRARY_ICONS } from './library/libraries.ts'
import MailListPage from './MailListPage.vue'
import NotificationsPage from './notifications/NotificationsPage.vue'
import SoundsPage from './notifications/SoundsPage.vue'
import PrivacyPage from './PrivacyPage.vue'
import ReadingPage from './ReadingPage.vue'
import SecurityPage from './SecurityPage.vue'
import ShortcutsPage from './ShortcutsPage.vue'
import TagsPage from './TagsPage.vue'
import WritingPage from './WritingPage.vue'

interface SettingsPage {
  /** As `open-settings-window` and the address name it. */
  id: string
  label: MessageKey
  icon: IconNode
  view: Component
  /** What the first run asked, for a page that asks it again; null where its rows say it themselves. */
  question?: MessageKey | null
  /** Has a heading of its own. */
  hasHeading?: boolean
  /** The first of those that belong together. */
  startsGroup?: boolean
}

export const PAGES: readonly SettingsPage[] = [
  { id: 'accounts', label: 'settings.items.emailAccounts', icon: Mail, view: AccountsPage, hasHeading: true },
  {
    id: 'appearance',
    startsGroup: true,
    label: 'settings.items.appearance',
    icon: Palette,
    view: AppearancePage,
  },
  {
    id: 'mail-list',
    label: 'settings.items.mailList',
    icon: List,
    view: MailListPage,
    question: 'wizard.mailList.title',
  },
  {
    id: 'reading',
    label: 'settings.items.reading',
    icon: BookOpen,
    view: ReadingPage,
    question: 'wizard.reading.title',
  },
  {
    id: 'writing',
    label: 'settings.items.writing',
    icon: SquarePen,
    view: WritingPage,
    question: null,
  },
  ...(['signatures', 'snippets', 'templates'] as const).map(name => ({
    id: name,
    label: `settings.items.${name}` as const,
    icon: LIBRARY_ICONS[name],
    view: () => h(LibraryPage, { name }),
  })),
  { id: 'tags', startsGroup: true, label: 'messageContextMenu.tags', icon: Tag, view: TagsPage },
  {
    id: 'rules',
    label: 'settings.items.rules',
    icon: Workflow,
    view: defineAsyncComponent(() => import('#pages/rules/RulesPage.vue')),
  },
  {
    id: 'search',
    label: 'settings.items.search',
    icon: Search,
    view: defineAsyncComponent(() => import('./SearchPage.vue')),
  },
  {
    id: 'contacts',
    label: 'settings.items.contacts',
    icon: Users,
    view: ContactsPage,
    question: 'wizard.contacts.title',
  },
  {
    id: 'notifications',
    startsGroup: true,
    label: 'settings.items.notifications',
    icon: Bell,
    view: NotificationsPage,
  },
  { id: 'sounds', label: 'settings.items.sounds', icon: Volume2, view: SoundsPage },
  { id: 'shortcuts', label: 'settings.items.shortcuts', icon: Keyboard, view: ShortcutsPage },
  { id: 'privacy', startsGroup: true, label: 'settings.items.privacy', icon: EyeOff, view: PrivacyPage },
  { id: 'security', label: 'settings.items.security', icon: ShieldCheck, view: SecurityPage },
  {
    id: 'openpgp',
    label: 'settings.items.openpgp',
    icon: KeyRound,
    view: defineAsyncComponent(() => import('./openpgp/OpenPgpPage.vue')),
  },
  {
    id: 'smime',
    label: 'settings.items.smime',
    icon: FileBadge,
    view: defineAsyncComponent(() => import('./smime/SmimePage.vue')),
  },
  {
    id: 'integrations',
    startsGroup: true,
    label: 'settings.sections.integrations',
    icon: Plug,
    view: IntegrationsPage,
  },
  { id: 'data', label: 'backup.title', icon: DatabaseBackup, view: DataPage },
  { id: 'general', label: 'settings.items.general', icon: SlidersHorizontal, view: GeneralPage },
]
