import {
  ACCENT_SHADES,
  type AccentShade,
  contrast,
  DEFAULT_ACCENT,
  generateColorPalette,
  isValidHexColor,
} from './accentColor.ts'
import { FONT_SIZE_STEPS, type FontSizeStep } from './fontSize.ts'

export type Theme = 'light' | 'dark' | 'system'

/** How a page looks, in the form in which the boot cache keeps it. */
export interface Appearance {
  theme?: Theme
  /** Style variables from `--color-accent-50` to `-950`, and `-base` for the colour as the user chose it. */
  accentPalette?: Record<string, string>
  fontSizePx?: string
}

const ROOT_FONT_SIZE = '--qx-root-font-size'
const ACCENT_VARIABLES: string[] = [...ACCENT_SHADES, 'base'].map(shade => `--color-accent-${shade}`)

const darkPreference = '(prefers-color-scheme: dark)'

function isTheme(value: unknown): value is Theme {
  return value === 'light' || value === 'dark' || value === 'system'
}

/** The default stands in for a setting that is missing or of no use, so that going back to it shows, too. */
export function appearanceOf(theme: unknown, accentColor: unknown, fontSize: unknown): Required<Appearance> {
  const base = isValidHexColor(accentColor) ? accentColor : DEFAULT_ACCENT
  const palette = { ...generateColorPalette(base), base }
  const isStep = typeof fontSize === 'string' && Object.hasOwn(FONT_SIZE_STEPS, fontSize)
  return {
    theme: isTheme(theme) ? theme : 'system',
    accentPalette: Object.fromEntries(
      Object.entries(palette).map(([shade, color]) => [`--color-accent-${shade}`, color]),
    ),
    fontSizePx: FONT_SIZE_STEPS[isStep ? (fontSize as FontSizeStep) : 'md'],
  }
}

export function applyTheme(theme: unknown): void {
  const isDark = theme === 'dark' || (theme !== 'light' && matchMedia(darkPreference).matches)
  document.documentElement.classList.toggle('dark', isDark)
}

export function onSystemThemeChange(listener: () => void): void {
  matchMedia(darkPreference).addEventListener('change', listener)
}

/** Takes only what is a colour under a name of the palette. */
export function applyAccent(palette: Record<string, unknown>): void {
  const { style } = document.documentElement
  for (const name of ACCENT_VARIABLES) {
    const color = Object.hasOwn(palette, name) && String(palette[name])
    if (isValidHexColor(color)) style.setProperty(name, color)
  }
  for (const [name, value] of Object.entries(readableAccents(palette))) style.setProperty(name, value)
}

export function applyFontSize(size: unknown): void {
  if (!Object.values<unknown>(FONT_SIZE_STEPS).includes(size)) return
  document.documentElement.style.setProperty(ROOT_FONT_SIZE, String(size))
}

const RAISED_DARK = '#2a2a2a'
const INK = '#16181d'

/**
 * Which shades buttons, links and controls take, so that every accent stays readable,
 * even white or yellow. Empty for a palette with gaps.
 */
export function readableAccents(palette: Record<string, unknown>): Record<string, string> {
  const colorOf = (shade: AccentShade) => palette[`--color-accent-${shade}`] as string
  if (!ACCENT_SHADES.every(shade => isValidHexColor(colorOf(shade)))) return {}
  const firstOf = (shades: AccentShade[], ratio: number, against: string) =>
    shades.find(shade => contrast(colorOf(shade), against) >= ratio)
  const variable = (shade: AccentShade | undefined) => (shade ? `var(--color-accent-${shade})` : INK)

  const solidRow: AccentShade[] = [600, 500, 700, 800, 900, 950]
  const solid = firstOf(solidRow.slice(0, -1), 4.5, '#ffffff')
  return {
    '--accent-solid': variable(solid),
    '--accent-solid-hover': variable(solid && solidRow[solidRow.indexOf(solid) + 1]),
    '--accent-text-light': variable(firstOf([700, 800, 900], 5.5, colorOf(100))),
    '--accent-control-dark': variable(firstOf([400, 300], 3, RAISED_DARK) ?? 300),
  }
}
