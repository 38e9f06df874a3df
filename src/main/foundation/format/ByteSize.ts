import { getNumberFormat } from './localeFormats.ts'

/** Whose file manager the sizes should look like. */
export type ByteUnitSystem = 'mac' | 'windows' | 'kde' | 'gnome'

const UNITS = ['byte', 'kilobyte', 'megabyte', 'gigabyte', 'terabyte', 'petabyte'] as const
const LARGEST_UNIT = UNITS.length - 1
const KILOBYTE = 1

export function byteUnitSystemFor(platform: string, desktop: string | undefined): ByteUnitSystem {
  if (platform === 'darwin') return 'mac'
  if (platform === 'win32') return 'windows'
  return (desktop ?? '').toUpperCase().split(':').includes('KDE') ? 'kde' : 'gnome'
}

/** The system of the running process; pages get it from the main process. */
export function processByteUnitSystem(): ByteUnitSystem {
  return byteUnitSystemFor(process.platform, process.env.XDG_CURRENT_DESKTOP)
}

export function byteUnitBase(system: ByteUnitSystem): 1000 | 1024 {
  return system === 'windows' || system === 'kde' ? 1024 : 1000
}

/** The index of the largest unit that the size reaches. */
function unitOf(size: number, base: number): number {
  let unit = 0
  while (unit < LARGEST_UNIT && size >= base ** (unit + 1)) unit++
  return unit
}

function roundTo(value: number, digits: number): number {
  return Math.round(value * 10 ** digits) / 10 ** digits
}

interface ByteSizeParts {
  unit: number
  value: number
  minDigits: number
  maxDigits: number
}

function oneDecimalParts(size: number, base: number): ByteSizeParts {
  const unit = unitOf(size, base)
  const digits = unit === 0 ? 0 : 1
  return { unit, value: size / base ** unit, minDigits: digits, maxDigits: digits }
}

/**
 * A byte count as the system's file manager writes it, in the app's language.
 * `base` is for sizes that are no files: mail providers count quotas in 1024s.
 */
export function formatByteSize(
  bytes: number,
  locale: string | null | undefined,
  system: ByteUnitSystem,
  { base = byteUnitBase(system) }: { base?: number } = {},
): string {
  const size = Number.isFinite(bytes) && bytes > 0 ? Math.round(bytes) : 0
  const partsOf = system === 'mac' ? macParts : system === 'windows' ? windowsParts : oneDecimalParts
  const { unit, value, minDigits, maxDigits } = partsOf(size, base)
  const format = getNumberFormat(locale, {
    style: 'unit',
    unit: UNITS[unit],
    unitDisplay: unit === 0 ? 'long' : 'short',
    minimumFractionDigits: minDigits,
    maximumFractionDigits: maxDigits,
    useGrouping: false,
  })
  if (unit !== KILOBYTE || system === 'gnome') return format.format(value)
  return format
    .formatToParts(value)
    .map(part =>
      part.type === 'unit' ? part.value.charAt(0).toUpperCase() + part.value.slice(1) : part.value,
    )
    .join('')
}

/** A value that rounds up to the next unit is shown in it: 999,500 bytes are 1 MB. */
function macParts(size: number, base: number): ByteSizeParts {
  let unit = unitOf(size, base)
  for (;;) {
    const maxDigits = unit <= KILOBYTE ? 0 : unit === 2 ? 1 : 2
    const value = size / base ** unit
    if (unit === LARGEST_UNIT || roundTo(value, maxDigits) < base) {
      return { unit, value, minDigits: 0, maxDigits }
    }
    unit++
  }
}

/** Three digits, cut and not rounded, and never more than three before the decimal point. */
function windowsParts(size: number, base: number): ByteSizeParts {
  if (size < base) return { unit: 0, value: size, minDigits: 0, maxDigits: 0 }
  let unit = KILOBYTE
  while (unit < LARGEST_UNIT && size >= 1000 * base ** unit) unit++
  const exact = size / base ** unit
  const digits = exact < 10 ? 2 : exact < 100 ? 1 : 0
  // The small addition keeps 1.1 from being cut to 1.09.
  const value = Math.floor(exact * 10 ** digits + 0.000001) / 10 ** digits
  return { unit, value, minDigits: digits, maxDigits: digits }
}
