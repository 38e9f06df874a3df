export type FolderNameRefusal = 'empty-name' | 'invalid-name' | 'name-contains-delimiter' | 'reserved-name'

/** One rule for every place where a folder is named, so that a name is refused for the same reasons everywhere. */
export function checkFolderName(
  raw: unknown,
  delimiter: string,
): { ok: true; name: string } | { ok: false; code: FolderNameRefusal } {
  const name = String(raw ?? '').trim()
  const code = refusalOf(name, delimiter)
  return code ? { ok: false, code } : { ok: true, name }
}

function refusalOf(name: string, delimiter: string): FolderNameRefusal | null {
  if (name === '') return 'empty-name'
  if (/[\0-\x1f\x7f]/.test(name)) return 'invalid-name'
  if (delimiter !== '' && name.includes(delimiter)) return 'name-contains-delimiter'
  return ['inbox', 'snoozed'].includes(name.toLowerCase()) ? 'reserved-name' : null
}
