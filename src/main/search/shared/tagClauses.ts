/** A condition or an action, as it is stored. */
export type Clause = { field?: string; type?: string; value?: unknown } | null

export function namesTag(clause: Clause, tagId: number): boolean {
  const isAboutTags = clause?.field === 'tag' || /^(add|remove)_tag$/.test(clause?.type ?? '')
  return isAboutTags && [clause?.value].flat().some(id => String(id) === String(tagId))
}

/** The clause with the tag's heir in its place. */
export function withHeirOfTag<Entry extends Clause>(clause: Entry, tagId: number, heirId: number): Entry {
  if (!namesTag(clause, tagId)) return clause
  const renamed = (id: unknown) =>
    String(id) !== String(tagId) ? id : typeof id === 'string' ? String(heirId) : heirId
  const { value } = clause!
  return { ...clause, value: Array.isArray(value) ? [...new Set(value.map(renamed))] : renamed(value) }
}
