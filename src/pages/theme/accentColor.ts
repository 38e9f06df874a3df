/**
 * Derives eleven shades from one accent colour and measures the contrast between two colours. A
 * hex colour is turned into hue, saturation and lightness, varied per shade, and turned back.
 * Input is not checked on the way, so callers pass it through isValidHexColor first.
 */
export const ACCENT_SHADES = [50, 100, 200, 300, 400, 500, 600, 700, 800, 900, 950] as const

/**
 * Derived from the list, so a shade added there must also be given a colour in
 * generateColorPalette to compile.
 */
export type AccentShade = (typeof ACCENT_SHADES)[number]
type AccentPalette = Record<AccentShade, string>

export const DEFAULT_ACCENT = '#5b4cdb'

export function isValidHexColor(color: unknown): color is string {
  return typeof color === 'string' && /^#[0-9a-f]{6}$/i.test(color)
}

/** The colour itself is shade 600. Shade 500 is darker, since hovering darkens. */
export function generateColorPalette(baseColor: string): AccentPalette {
  const { h, s, l } = hexToHSL(baseColor)
  // Lightness stays within 5 to 98, so a black or white accent still leaves room for neighbouring
  // shades.
  const shade = (lightness: number, saturation: number) =>
    hslToHex(h, Math.min(saturation, 100), Math.min(Math.max(lightness, 5), 98))
  return {
    50: shade(97, 0.3 * s),
    100: shade(94, 0.4 * s),
    200: shade(88, 0.5 * s),
    300: shade(78, 0.7 * s),
    400: shade(65, 0.85 * s),
    500: shade(l - 8, s),
    600: shade(l, s),
    700: shade(l - 12, 1.05 * s),
    800: shade(l - 20, 1.1 * s),
    900: shade(20, 1.1 * s),
    950: shade(12, 1.1 * s),
  }
}

/** Hue in degrees, saturation and lightness in percent. */
function hexToHSL(hex: string): { h: number; s: number; l: number } {
  const [r, g, b] = channelsOf(hex)
  const max = Math.max(r, g, b)
  const min = Math.min(r, g, b)
  const l = (max + min) / 2
  // Greys have no hue, and going on would divide by zero.
  if (max === min) return { h: 0, s: 0, l: l * 100 }
  const d = max - min
  const s = l > 0.5 ? d / (2 - max - min) : d / (max + min)
  // Holds when blue is the largest channel. For #5b4cdb that is 15 / 143 + 4, about 4.1, so a hue
  // near 246.
  let h = (r - g) / d + 4
  // Adding 6 keeps reds that lean to blue from getting a negative hue.
  if (max === r) h = (g - b) / d + (g < b ? 6 : 0)
  else if (max === g) h = (b - r) / d + 2
  return { h: h * 60, s: s * 100, l: l * 100 }
}

function hslToHex(h: number, s: number, l: number): string {
  const lightness = l / 100
  const c = (1 - Math.abs(2 * lightness - 1)) * (s / 100)
  const x = c * (1 - Math.abs(((h / 60) % 2) - 1))
  const m = lightness - c / 2
  const sectors = [
    [c, x, 0],
    [x, c, 0],
    [0, c, x],
    [0, x, c],
    [x, 0, c],
    [c, 0, x],
  ]
  // Each sector spans 60 degrees: hue 246 falls in sector 4, where blue is strongest.
  const rgb = sectors[Math.floor(h / 60)] ?? [0, 0, 0]
  return `#${rgb.map(value => toHexByte((value + m) * 255)).join('')}`
}

/** As the accessibility guidelines measure it: 1 for equal colours, 21 for black on white. */
export function contrast(a: string, b: string): number {
  // Sorting makes the order of the arguments irrelevant.
  const [lighter = 1, darker = 1] = [luminance(a), luminance(b)].sort((x, y) => y - x)
  return (lighter + 0.05) / (darker + 0.05)
}

function luminance(hex: string): number {
  // Undoes the sRGB gamma, as luminance is a weighted sum of linear light.
  const [r, g, b] = channelsOf(hex).map(value =>
    value <= 0.04045 ? value / 12.92 : ((value + 0.055) / 1.055) ** 2.4,
  ) as [number, number, number]
  return 0.2126 * r + 0.7152 * g + 0.0722 * b
}

function channelsOf(hex: string): [number, number, number] {
  const digits = hex.replace('#', '')
  const channel = (at: number) => Number.parseInt(digits.slice(at, at + 2), 16) / 255
  return [channel(0), channel(2), channel(4)]
}

function toHexByte(value: number): string {
  return Math.round(value).toString(16).padStart(2, '0')
}
