const MAX_AHEAD_MS = 86_400_000

/** The first of the dates under which a mail can be filed: one from the future would stay on top of every list. */
export function importedMailDate(...dates: (Date | undefined)[]): Date | undefined {
  return dates.find(date => date && date.getTime() > 0 && date.getTime() <= Date.now() + MAX_AHEAD_MS)
}
