/*
 * Builds the context menu of text fields and selected text from two sources. The page announces
 * through 'set-editor-context' what was clicked, and the 'context-menu' event adds what the
 * platform knows of spelling and selection. The announcement is held per page, weakly, so that it
 * does not keep a closed page in memory.
 */
import { t } from '#main/i18n/mainI18n.ts'
import type { Handlers } from '#main/runtime/requests.ts'
import { addToDictionary } from '#main/runtime/SpellcheckSession.ts'
import { sendTo } from '#main/runtime/windowEvents.ts'
import { menus } from '#platform/menus.ts'
import type { EditorContext, MenuItem, Page } from '#platform/types.ts'
import type { EditorClick } from '../channels.ts'
import { SEPARATOR } from './contextMenu.ts'

const CLICK_VALID_MS = 1_000

const editorClicks = new WeakMap<Page, EditorClick & { at: number }>()

/**
 * `performance.now()` does not follow the system clock, so setting the time cannot make an old
 * click look fresh.
 */
export const editorMenuRequests = {
  'set-editor-context': ({ page }, click) => void editorClicks.set(page, { ...click, at: performance.now() }),
} satisfies Handlers

/** Answers the right-clicks that a page leaves alone: in any text field, the lock screen's too, and on selected text. */
export function registerEditorContextMenu(page: Page): void {
  page.on('context-menu', context => {
    const announced = editorClicks.get(page)
    // Used up at once, fresh or not. Otherwise a right-click that announces nothing could show the
    // link of the one before.
    editorClicks.delete(page)
    // An announcement 400 ms old counts. After 1200 ms it gives way to `{}`, and the defaults in
    // `formattingItems` then hide the link and formatting items.
    const click = announced && performance.now() - announced.at < CLICK_VALID_MS ? announced : {}
    const items = context.isEditable
      ? [...spellingItems(page, context), ...formattingItems(page, click), ...editingItems()]
      : [{ ...editing('copy'), visible: context.selectionText.trim() !== '' }]
    // Goes to the platform directly, since `popUp` shows nothing while the app is locked and this
    // menu must work on the lock screen.
    if (page.window) void menus.popup(page.window, items)
  })
}

function spellingItems(page: Page, { misspelledWord, dictionarySuggestions }: EditorContext): MenuItem[] {
  if (!misspelledWord) return []
  return [
    ...dictionarySuggestions.map(word => ({ label: word, click: () => page.replaceMisspelling(word) })),
    {
      label: t('editorContextMenu.noSuggestions'),
      enabled: false,
      visible: dictionarySuggestions.length === 0,
    },
    SEPARATOR,
    { label: t('editorContextMenu.addToDictionary'), click: () => addToDictionary(misspelledWord) },
    SEPARATOR,
  ]
}

/** Only to the page that was clicked: another window has an editor and links of its own. */
function formattingItems(
  page: Page,
  { hasLink, linkUrl: url = '', hasSelection = false }: EditorClick,
): MenuItem[] {
  // The address is needed too, because editing the link sends it to the page.
  const isLink = Boolean(hasLink && url)
  return [
    {
      label: t('editorContextMenu.editLink'),
      visible: isLink,
      click: () => sendTo(page, 'edit-link-in-editor', { url }),
    },
    {
      label: t('editorContextMenu.removeLink'),
      visible: isLink,
      click: () => sendTo(page, 'remove-link-in-editor'),
    },
    SEPARATOR,
    {
      label: t('editorContextMenu.clearFormatting'),
      visible: hasSelection,
      click: () => sendTo(page, 'clear-formatting-in-editor'),
    },
    SEPARATOR,
  ]
}

function editingItems(): MenuItem[] {
  return [
    editing('undo'),
    editing('redo'),
    SEPARATOR,
    editing('cut'),
    editing('copy'),
    editing('paste'),
    SEPARATOR,
    editing('selectAll'),
  ]
}

/**
 * The `role` leaves the action to the platform, so there is no `click`; just the label is set, to
 * have it translated.
 */
function editing(role: 'undo' | 'redo' | 'cut' | 'copy' | 'paste' | 'selectAll'): MenuItem {
  return { role, label: t(`editorContextMenu.${role}`) }
}
