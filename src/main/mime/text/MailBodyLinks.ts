/*
 * Collects link targets from a stored HTML body: `startTags` finds the tags, and a set drops
 * duplicates while keeping their order.
 */
import { decodeHTMLAttribute } from 'entities'
import { startTags } from '../shared/startTags.ts'

const MAX_LINKS = 500
const MAX_LINK_LENGTH = 2048
const HREF = /\shref\s*=\s*(?:"([^"]*)"|'([^']*)'|([^\s>]+))/i
const KEPT_SCHEME = /^(?:https?|mailto):/i

/** The distinct web and mail addresses that a stored body links to, in order. */
export function mailBodyLinkTargets(body: unknown): string[] {
  if (typeof body !== 'string' || !/href/i.test(body)) return []
  const targets = new Set<string>()
  for (const { tag } of startTags(body, /<(?:a|area)\b/gi)) {
    const [, doubleQuoted, singleQuoted, bare] = HREF.exec(tag) ?? []
    // Decoded before the scheme check, as an entity such as `&#58;` may stand for the colon.
    const target = decodeHTMLAttribute(doubleQuoted ?? singleQuoted ?? bare ?? '').trim()
    if (KEPT_SCHEME.test(target)) targets.add(target.slice(0, MAX_LINK_LENGTH))
    if (targets.size === MAX_LINKS) break
  }
  return [...targets]
}
