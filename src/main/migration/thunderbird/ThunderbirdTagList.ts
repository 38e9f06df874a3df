import { wallAgeMs } from '#main/foundation/wallClock.ts'
import type { ThunderbirdTagList } from '#main/tags/MboxTags.ts'
import { canonicalTagName, classifyServerKeyword, isImapAtom } from '#main/tags/TagKeywordCodec.ts'
import { isReservedTagName } from '#main/tags/tagNameRules.ts'
import { detectClient } from '../detection/ClientDetector.ts'
import { orElse } from '../detection/fileProbes.ts'
import { modifiedAt } from '../detection/places.ts'
import { NO_COLOR, type ParsedTag } from '../importModel.ts'
import type { ClientId } from '../shared/clients.ts'
import { type Prefs, prefText, readPrefs } from './PrefsJsParser.ts'

const INSTALLED_LIST_LIFETIME_MS = 30_000

let installed: { list: ThunderbirdTagList; readAt: number } | undefined

/** The five labels that every profile has. A profile holds only what was changed of them. */
const DEFAULT_LABELS: Record<string, [name: string, color: string]> = {
  $label1: ['Important', 'ff0000'],
  $label2: ['Work', 'ff9900'],
  $label3: ['Personal', '009900'],
  $label4: ['To Do', '3333ff'],
  $label5: ['Later', '993399'],
}

export function parseTags(prefs: Prefs, sourceClient: ClientId): ParsedTag[] {
  const keys = new Set([...prefs.keys()].flatMap(key => /^mailnews\.tags\.(.+)\.[^.]*$/.exec(key)?.[1] ?? []))
  return [...keys].flatMap(tagKey => {
    const [defaultName, defaultColor] = DEFAULT_LABELS[tagKey] ?? []
    const name = prefText(prefs.get(`mailnews.tags.${tagKey}.tag`)) || defaultName
    const stored = prefText(prefs.get(`mailnews.tags.${tagKey}.color`)) || defaultColor
    const color = (stored ?? NO_COLOR).replace(/^#/, '').toLowerCase()
    const rawData = { tagKey, ...(!stored && { colorUnknown: true }) }
    return name ? { sourceClient, id: `thunderbird-tag-${tagKey}`, name, color, rawData } : []
  })
}

/** The keyword that the other program's mails carry for a tag, if it can be one here. */
export function usableKeywordOf(tag: ParsedTag): string | undefined {
  const key = tag.rawData?.tagKey?.trim()
  return key && isImapAtom(key) && classifyServerKeyword(key) === 'candidate' ? key : undefined
}

export function validColorOf(tag: ParsedTag): string {
  return /^#?([\da-f]{6})$/.exec(tag.color.toLowerCase())?.[1] ?? NO_COLOR
}

/** Where profiles define the same key, the earlier one counts. Never throws. */
export function readThunderbirdTagList(profilePaths: string[]): ThunderbirdTagList {
  const list = new Map<string, { key: string; name: string; color: string }>()
  for (const tag of profilePaths.flatMap(path =>
    orElse(() => parseTags(readPrefs(path), 'thunderbird'), []),
  )) {
    const [key, name] = [usableKeywordOf(tag), canonicalTagName(tag.name)]
    if (key && name && !isReservedTagName(name) && !list.has(key.toLowerCase()))
      list.set(key.toLowerCase(), { key, name, color: validColorOf(tag) })
  }
  return list
}

/** The tags of the Thunderbird on this computer; one read serves all the mails of an import. */
export function installedThunderbirdTags(): ThunderbirdTagList {
  if (!installed || wallAgeMs(installed.readAt) >= INSTALLED_LIST_LIFETIME_MS) {
    const profiles = detectClient('thunderbird').profiles.sort(
      (a, b) => Number(b.isDefault) - Number(a.isDefault) || modifiedAt(b) - modifiedAt(a),
    )
    installed = { list: readThunderbirdTagList(profiles.map(({ path }) => path)), readAt: Date.now() }
  }
  return installed.list
}
