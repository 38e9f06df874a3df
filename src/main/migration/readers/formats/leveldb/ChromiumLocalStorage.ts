// Chromium keys an item as "_", the origin, NUL and the item's key. Keys and values begin with a byte for their encoding.
import { join } from 'node:path'
import { readLevelDb } from './levelDb.ts'

/** By that byte. */
const ENCODINGS = ['utf16le', 'latin1'] as const
/** The pages that a program serves from its own files. */
const PREFERRED_ORIGIN = 'file://'

/** Null when no origin has the item. Never throws. */
export function readLocalStorageItem(profileDir: string, itemKey: string): string | null {
  const endings = ENCODINGS.map(
    (encoding, format) =>
      `\0${String.fromCharCode(format)}${Buffer.from(itemKey, encoding).toString('latin1')}`,
  )
  let fallback: string | null = null
  for (const [key, value] of readLevelDb(join(profileDir, 'Local Storage', 'leveldb'))) {
    const ending = endings.find(ending => key.endsWith(ending))
    if (!ending || !key.startsWith('_')) continue
    const text = decodeStorageText(value)
    if (text !== null && key === `_${PREFERRED_ORIGIN}${ending}`) return text
    fallback ??= text
  }
  return fallback
}

function decodeStorageText(stored: Buffer): string | null {
  const encoding = ENCODINGS[stored[0] ?? -1]
  return encoding ? stored.toString(encoding, 1) : null
}
