/**
 * File and folder names made of text that came from outside: one path segment
 * that every file system takes, with nothing in it that hides or reorders text.
 */

/** The most UTF-8 bytes of a name: file systems allow 255, and a copy's number needs room. */
const MAX_FILENAME_BYTES = 200
/** Dot included. */
const MAX_EXTENSION_LENGTH = 12

const SEPARATORS = /[\\/:*?"<>|]/g
const CONTROL_CHARS = /[\u0000-\u001F\u007F]/g
const BIDI_CONTROLS = /[\u202A-\u202E\u2066-\u2069\u200E\u200F\u061C]/g
const WINDOWS_DEVICE_NAMES = /^(?:con|prn|aux|nul|conin\$|conout\$|(?:com|lpt)[1-9\u00B9\u00B2\u00B3])$/i

/** The last path component of an untrusted name, cleaned; the fallback when nothing usable is left. */
export function sanitizeUntrustedFilename(name: unknown, fallback: string): string {
  const path = textOf(name).replaceAll('\\', '/')
  return cleanSegment(path.slice(path.lastIndexOf('/') + 1), fallback)
}

/** The name under which an attachment's bytes are written anywhere; slashes in it become underscores. */
export function attachmentDiskName(name: unknown, attachmentId: number | string): string {
  return cleanSegment(textOf(name), `attachment_${attachmentId}`)
}

/** A file or folder name derived from free text, such as a subject or a folder's name. */
export function plainFileName(text: unknown, fallback: string): string {
  return cleanSegment(textOf(text), fallback)
}

/** Whether a name addresses a directory. Refuse such a name before it reaches `writeFileWithoutOverwriting`. */
export function namesDirectory(name: unknown): boolean {
  const segment = textOf(name).replace(SEPARATORS, '_')
  return segment === '.' || segment === '..'
}

/** Windows opens the device for "con", "con.txt" and "CON .txt" alike, in every folder. */
function isWindowsDeviceName(name: string): boolean {
  const stem = name.split(/[.:]/, 1)[0] ?? ''
  return WINDOWS_DEVICE_NAMES.test(stem.trimEnd())
}

/** For names cleaned by other means that are about to name a file or folder. */
export function defuseDeviceName(name: string): string {
  return isWindowsDeviceName(name) ? `_${name}` : name
}

/** Lower-case ASCII letters, digits and hyphens made of the texts; empty when nothing of them is left. */
export function slugify(...texts: unknown[]): string {
  return texts
    .map(textOf)
    .join(' ')
    .normalize('NFD')
    .replace(/[\u0300-\u036F]/g, '')
    .toLowerCase()
    .trim()
    .replace(/[^a-z0-9 ]/g, '')
    .replace(/ +/g, '-')
}

function cleanSegment(segment: string, fallback: string): string {
  const visible = segment.replace(CONTROL_CHARS, '').replace(BIDI_CONTROLS, '').replace(SEPARATORS, '_')
  const name = trimEnd(trimStart(visible))
  if (name === '') return fallback
  return trimEnd(truncatePreservingExtension(defuseDeviceName(name), MAX_FILENAME_BYTES)) || fallback
}

function truncatePreservingExtension(name: string, limit: number): string {
  if (prefixWithin(name, limit) === name) return name
  const dot = name.lastIndexOf('.')
  const extension = dot > 0 && name.length - dot <= MAX_EXTENSION_LENGTH ? name.slice(dot) : ''
  const budget = Math.max(1, limit - new TextEncoder().encode(extension).length)
  return prefixWithin(name.slice(0, name.length - extension.length), budget) + extension
}

/** The longest start of the text that fits into `limit` bytes of UTF-8, never cut inside a character. */
function prefixWithin(text: string, limit: number): string {
  let bytes = 0
  let end = 0
  for (const character of text) {
    const code = character.codePointAt(0) ?? 0
    bytes += code < 0x80 ? 1 : code < 0x800 ? 2 : code < 0x10000 ? 3 : 4
    if (bytes > limit) break
    end += character.length
  }
  return text.slice(0, end)
}

// Index loops: a regular expression at the end of a long hostile name would take quadratic time.
function trimStart(text: string): string {
  let start = 0
  while (start < text.length && isDotOrBlank(text.charAt(start))) start++
  return text.slice(start)
}

function trimEnd(text: string): string {
  let end = text.length
  while (end > 0 && isDotOrBlank(text.charAt(end - 1))) end--
  return text.slice(0, end)
}

function isDotOrBlank(character: string): boolean {
  return character === '.' || character.trim() === ''
}

function textOf(value: unknown): string {
  return String(value ?? '')
}
