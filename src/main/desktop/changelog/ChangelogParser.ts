import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { guarded } from '#main/foundation/failures.ts'
import type { Handlers } from '#main/runtime/requests.ts'
import { app } from '#platform/app.ts'
import type { ChangelogEntry } from '../channels.ts'

/** The first whose words a title holds gives it its emoji. */
const SECTION_EMOJIS: [RegExp, string][] = [
  [/planned features/, '📋'],
  [/features|added/, '✨'],
  [/fixed|fixes/, '🐛'],
  [/improvements|changed|enhanced/, '🔧'],
  [/deprecated/, '⚠️'],
  [/removed/, '🗑️'],
  [/security/, '🔒'],
  [/breaking changes/, '💥'],
]
const LEADING_EMOJI = /^([\u{1F300}-\u{1F9FF}\u2600-\u27BF]\uFE0F?)\s*(.*)/u

export const changelogRequests = {
  'changelog:get-all': getAllChangelogEntries,
  'changelog:get-since': (_event, version) => getChangesSinceVersion(version),
  'changelog:parse': (_event, text) => guarded('changelog:parse error:', () => parseChangelog(text), []),
} satisfies Handlers

/** Newest first; none when the file is missing. */
function getAllChangelogEntries(): ChangelogEntry[] {
  const read = () => parseChangelog(readFileSync(join(app.appPath, 'CHANGELOG.md'), 'utf8'))
  return guarded('[ChangelogParser] CHANGELOG.md could not be read:', read, [])
}

/** All released entries for a version that the file does not have. */
export function getChangesSinceVersion(version: string): ChangelogEntry[] {
  const released = getAllChangelogEntries().filter(entry => entry.version.toLowerCase() !== 'unreleased')
  const known = released.findIndex(entry => entry.version === version)
  return known < 0 ? released : released.slice(0, known)
}

/** Reads the "Keep a Changelog" layout. A list item with nothing above it to belong to is dropped. */
export function parseChangelog(text: string): ChangelogEntry[] {
  const entries: ChangelogEntry[] = []
  for (const line of text.split(/\r?\n/)) {
    const [, version, date = ''] = /^##\s+\[([^\]]+)\](?:\s*-\s*(.+))?/.exec(line) ?? []
    if (version) entries.push({ version, date: date.trim(), sections: [], images: [], rawMarkdown: '' })
    const entry = entries.at(-1)
    if (!entry) continue
    entry.rawMarkdown += `${line}\n`
    if (!version) addLine(entry, line)
  }
  return entries.map(entry => ({ ...entry, rawMarkdown: entry.rawMarkdown.trim() }))
}

function addLine({ sections, images }: ChangelogEntry, line: string): void {
  const [, title] = /^###\s+(.+)/.exec(line) ?? []
  const [, indent = '', listed] = /^(\s*)[-*]\s+(.+)/.exec(line) ?? []
  const text = listed?.trim()
  const items = sections.at(-1)?.items
  const subItems = items?.at(-1)?.subItems
  const lastSubItem = subItems?.at(-1)
  if (title) sections.push({ ...extractEmoji(title.trim()), items: [] })
  else if (text && items && indent === '') items.push({ text, subItems: [] })
  else if (text && lastSubItem && indent.length >= 4) lastSubItem.subItems.push(text)
  else if (text && subItems && [2, 3].includes(indent.length)) subItems.push({ text, subItems: [] })
  else images.push(...(/!\[[^\]]*\]\(([^)]+)\)/.exec(line)?.slice(1) ?? []))
}

function extractEmoji(heading: string): { emoji: string; title: string } {
  const [, own, title = heading] = LEADING_EMOJI.exec(heading) ?? []
  return {
    title,
    emoji: own ?? SECTION_EMOJIS.find(([words]) => words.test(title.toLowerCase()))?.[1] ?? '📝',
  }
}
