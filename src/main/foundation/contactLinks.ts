import { parseRowJsonArray } from './rowShaping.ts'

/** The kinds of link a contact can have, in the order in which the app offers them. */
export const CONTACT_LINK_KINDS = [
  'website',
  'behance',
  'bluesky',
  'dribbble',
  'facebook',
  'github',
  'huggingface',
  'instagram',
  'linkedin',
  'medium',
  'pinterest',
  'reddit',
  'snapchat',
  'soundcloud',
  'substack',
  'threads',
  'tiktok',
  'twitch',
  'vimeo',
  'x',
  'xing',
  'youtube',
  'other',
  'whatsapp',
  'telegram',
  'signal',
  'threema',
  'matrix',
  'discord',
] as const
export type ContactLinkKind = (typeof CONTACT_LINK_KINDS)[number]

export interface ContactLink {
  kind: ContactLinkKind
  value: string
}

/** The links of a contact row, as JSON text or parsed; entries of unknown kind or without a value are left out. */
export function parseContactLinksColumn(column: unknown): ContactLink[] {
  return parseRowJsonArray<Partial<ContactLink> | null>(column).flatMap(entry => {
    const kind = CONTACT_LINK_KINDS.find(known => known === entry?.kind)
    const value = entry?.value
    return kind && typeof value === 'string' && value.trim() !== '' ? [{ kind, value }] : []
  })
}
