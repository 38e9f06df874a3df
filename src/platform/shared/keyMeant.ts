import type { KeyPress } from '../types.ts'

/** On Windows, some letter keys of Hebrew and Greek keyboards type a sign, and only the number still tells the letter. */
export function keyMeant({ key, code, keyCode }: Pick<KeyPress, 'key' | 'code' | 'keyCode'>): string {
  const numbered = code.startsWith('Key') ? String.fromCharCode(keyCode) : ''
  return /^[!-@]$/.test(key) && /[A-Z]/.test(numbered) ? numbered : key
}
