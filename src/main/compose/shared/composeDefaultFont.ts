export interface ComposeFont {
  /** A font-family list as CSS writes it. */
  family: string
  size: string
}

/** The font of new mails until the user chooses another one. */
export const DEFAULT_COMPOSE_FONT_FAMILY = 'Arial, Helvetica, sans-serif'
export const DEFAULT_COMPOSE_FONT_SIZE = '16px'

export const COMPOSE_FONT_FAMILIES = [
  { label: 'Arial', value: DEFAULT_COMPOSE_FONT_FAMILY },
  { label: 'Verdana', value: 'Verdana, Geneva, sans-serif' },
  { label: 'Georgia', value: 'Georgia, serif' },
  { label: 'Times New Roman', value: 'Times New Roman, Times, serif' },
  { label: 'Courier New', value: 'Courier New, Courier, monospace' },
] as const

export const COMPOSE_DEFAULT_FONT_SIZES = Array.from({ length: 15 }, (_, step) => `${12 + step}px`)

/** Only values on offer count: they end up in a style attribute. */
export function resolveComposeDefaultFont(family: unknown, size: unknown): ComposeFont {
  return {
    family: COMPOSE_FONT_FAMILIES.find(({ value }) => value === family)?.value ?? DEFAULT_COMPOSE_FONT_FAMILY,
    size: COMPOSE_DEFAULT_FONT_SIZES.find(offered => offered === size) ?? DEFAULT_COMPOSE_FONT_SIZE,
  }
}

/** From the `compose` object of the settings. */
export function composeDefaultFontOf(compose: unknown): ComposeFont {
  const { defaultFontFamily, defaultFontSize } = (compose ?? {}) as Record<string, unknown>
  return resolveComposeDefaultFont(defaultFontFamily, defaultFontSize)
}

export function defaultFontStyle({ family, size }: ComposeFont): string {
  return `font-family: ${family}; font-size: ${size}`
}

/** For text that was typed outside a compose window. */
export function wrapInDefaultFont(html: string, font: ComposeFont): string {
  return html && `<div style="${defaultFontStyle(font)}">${html}</div>`
}
