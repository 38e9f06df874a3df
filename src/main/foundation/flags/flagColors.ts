/**
 * The seven flag colours. Locally a colour is a name in `mails.flag_color`; on
 * the server it is \Flagged plus three keywords that spell a 3-bit index, the
 * scheme other mail programs share, so colours set in either read the same.
 */

/** In display order. */
export const FLAG_COLORS = ['red', 'orange', 'yellow', 'green', 'blue', 'purple', 'gray'] as const
export type FlagColor = (typeof FLAG_COLORS)[number]

export const FLAG_COLOR_META = {
  red: { hex: '#ef4444', labelKey: 'mailActions.flagColors.red' },
  orange: { hex: '#f97316', labelKey: 'mailActions.flagColors.orange' },
  yellow: { hex: '#facc15', labelKey: 'mailActions.flagColors.yellow' },
  green: { hex: '#22c55e', labelKey: 'mailActions.flagColors.green' },
  blue: { hex: '#3b82f6', labelKey: 'mailActions.flagColors.blue' },
  purple: { hex: '#8b5cf6', labelKey: 'mailActions.flagColors.purple' },
  gray: { hex: '#6b7280', labelKey: 'mailActions.flagColors.gray' },
} as const satisfies Record<FlagColor, { hex: string; labelKey: string }>

/** The colour of each index on the wire; index 7 has none and reads as red. */
export const APPLE_MAIL_FLAG_INDEX: readonly FlagColor[] = [
  'red',
  'orange',
  'yellow',
  'green',
  'blue',
  'purple',
  'gray',
]

/** The bit keywords in wire form, low bit first. */
export const MAIL_FLAG_BIT_KEYWORDS = ['$MailFlagBit0', '$MailFlagBit1', '$MailFlagBit2'] as const

/** Names that no tag may carry, since they would travel as the bit keywords. */
export const MAIL_FLAG_BIT_TAG_NAMES: readonly string[] = MAIL_FLAG_BIT_KEYWORDS.map(keyword =>
  keyword.slice(1).toLowerCase(),
)

/** The canonical colour name of any value, null for none. Every value written to or compared with `flag_color` passes here. */
export function normalizeFlagColor(raw: unknown): FlagColor | null {
  if (typeof raw !== 'string') return null
  const name = raw.trim().toLowerCase()
  if (name === 'grey' || name === 'silver') return 'gray'
  return FLAG_COLORS.find(color => color === name) ?? null
}

/** The bit keywords that a canonical colour sets: none for red and for what is no colour. */
export function flagBitKeywordsOf(color: unknown): string[] {
  const index = APPLE_MAIL_FLAG_INDEX.indexOf(color as FlagColor)
  return MAIL_FLAG_BIT_KEYWORDS.filter((_, bit) => index > 0 && (index & (1 << bit)) !== 0)
}

/** The colour that a flag list spells, in wire or stored form; null without \Flagged. */
export function flagColorFromFlags(flags: unknown): FlagColor | null {
  if (typeof flags !== 'object' || flags === null || !(Symbol.iterator in flags)) return null
  const present = new Set<string>()
  for (const flag of flags as Iterable<unknown>) {
    if (typeof flag === 'string') present.add(flag.trim().replace(/^\\/, '').toLowerCase())
  }
  if (!present.has('flagged')) return null
  let index = 0
  MAIL_FLAG_BIT_KEYWORDS.forEach((keyword, bit) => {
    if (present.has(keyword.toLowerCase())) index += 1 << bit
  })
  return APPLE_MAIL_FLAG_INDEX[index] ?? 'red'
}

/**
 * The colour a row keeps after the server reported its flags. A folder without
 * the bit keywords only ever learns \Flagged, so there the stored colour stands
 * for as long as the mail is flagged.
 */
export function flagColorForServerFlags(
  flags: unknown,
  storedColor: unknown,
  folderCarriesColors: boolean,
): FlagColor | null {
  const spelled = flagColorFromFlags(flags)
  if (spelled === null || folderCarriesColors) return spelled
  return normalizeFlagColor(storedColor) ?? spelled
}

/** `disabled` is the setting `appSettings.mail.disabledFlagColors`, user data of any shape. */
export function getEnabledFlagColors(disabled: unknown): FlagColor[] {
  const off = new Set(Array.isArray(disabled) ? disabled.map(normalizeFlagColor) : [])
  return FLAG_COLORS.filter(color => !off.has(color))
}

/**
 * The colour named in a rule or smart-folder condition: a colour name or an
 * index 0 to 6. Anything else gives null and must match nothing.
 */
export function normalizeFlagColorCondition(raw: unknown): FlagColor | null {
  if (typeof raw === 'number') return APPLE_MAIL_FLAG_INDEX[raw] ?? null
  if (typeof raw === 'string' && /^\d+$/.test(raw.trim())) return APPLE_MAIL_FLAG_INDEX[Number(raw)] ?? null
  return normalizeFlagColor(raw)
}
