import { type IconNode, LayoutTemplate, Signature, TextCursorInput } from 'lucide'

export type LibraryName = 'signatures' | 'snippets' | 'templates'

export interface LibraryText {
  id?: number
  name: string
  content_html: string
  order_number?: number
  is_favorite?: boolean
  trigger_keyword?: string
}

/** One of the user's lists of ready-made texts. */
interface Library {
  list(): Promise<LibraryText[]>
  upsert(text: LibraryText): Promise<unknown>
  remove(id: number): Promise<unknown>
  deleteAll(): Promise<unknown>
  /** A list with favorites also has an order of the user's. */
  toggleFavorite?(id: number): Promise<unknown>
}

export const LIBRARY_ICONS: Record<LibraryName, IconNode> = {
  signatures: Signature,
  snippets: TextCursorInput,
  templates: LayoutTemplate,
}

export const libraryNamed = (name: LibraryName): Library =>
  ({ signatures: window.signatureAPI, snippets: window.snippetAPI, templates: window.templateAPI })[name]
