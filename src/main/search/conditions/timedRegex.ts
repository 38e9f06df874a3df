import { type Context, createContext, Script } from 'node:vm'
import { t } from '#main/i18n/mainI18n.ts'
import { broadcast } from '#main/runtime/windowEvents.ts'
import { regexPatternProblem } from '../shared/conditionValidation.ts'

// The user's own patterns run on the main thread, against text that a stranger wrote. No shape of pattern is
// refused; what one can cost is bounded instead.

const REGEX_TIME_LIMIT_MS = 50
/** Runs that the system gave no processor time to are not held against a pattern. */
const MAX_STARVED_RUNS = 3
const MAX_INPUT_LENGTH_FOR_REGEX = 50_000
const MAX_CACHED_PATTERNS = 200
const MAX_REMEMBERED_TEXTS = 200
const MAX_SHOWN_PATTERN_LENGTH = 80
/** So many time-outs within the window make a pattern rest: about a second of blocking in a minute. */
const REST_THRESHOLD = 20
const REST_WINDOW_MS = 60_000

/** A row of alternatives such as "(a|a)(a|a)…" backtracks without any quantifier. */
const CAN_BACKTRACK = /[*+?{]|\|.*\)/s

interface PatternEntry {
  compiled: RegExp | null
  isTimed: boolean
  /** When the runs started that ran out of time, oldest first. */
  timeouts: number[]
  slowTexts: Set<string>
}

const patterns = new Map<string, PatternEntry>()
let sandbox: { context: Context; script: Script } | undefined

/**
 * Whether one of the texts matches; case does not count. "timeout" is neither yes nor no. The limit holds for all texts
 * together: a mail can have thousands of recipients.
 */
export function timedRegexTest(pattern: string, values: readonly string[]): boolean | 'timeout' {
  const entry = entryOf(pattern)
  const { compiled } = entry
  if (!compiled) return false
  const texts = values.map(value => value.slice(0, MAX_INPUT_LENGTH_FOR_REGEX))
  if (!entry.isTimed) return texts.some(text => compiled.test(text))

  const now = performance.now()
  while (now - (entry.timeouts[0] ?? now) > REST_WINDOW_MS) entry.timeouts.shift()
  const isKnownSlow = entry.slowTexts.size > 0 && entry.slowTexts.has(fingerprintOf(texts))
  if (isKnownSlow || entry.timeouts.length >= REST_THRESHOLD) return 'timeout'

  let answer = runWithLimit(compiled, texts)
  // A stall of the whole machine can count as processor time.
  if (answer === 'timeout' && entry.timeouts.length === 0) answer = runWithLimit(compiled, texts)
  if (answer !== 'timeout') return answer
  // The user is told once for each pattern that a mail was left out.
  if (entry.slowTexts.size === 0) announceTimeout(pattern)
  entry.timeouts.push(now)
  if (entry.slowTexts.size >= MAX_REMEMBERED_TEXTS) entry.slowTexts.clear()
  entry.slowTexts.add(fingerprintOf(texts))
  return answer
}

function announceTimeout(pattern: string): void {
  console.warn(
    `[automation] a regular expression (${pattern.length} characters) took longer than ${REGEX_TIME_LIMIT_MS} ms on a mail; the mail was left out`,
  )
  const shown =
    pattern.length > MAX_SHOWN_PATTERN_LENGTH ? `${pattern.slice(0, MAX_SHOWN_PATTERN_LENGTH)}…` : pattern
  broadcast('show-toast', {
    type: 'warning',
    title: t('automationDefinitions.regex.timeoutTitle'),
    message: t('automationDefinitions.regex.timeoutMessage', { pattern: shown }),
  })
}

function entryOf(pattern: string): PatternEntry {
  let entry = patterns.get(pattern)
  if (entry) return entry
  if (patterns.size >= MAX_CACHED_PATTERNS) patterns.delete(patterns.keys().next().value!)
  entry = {
    compiled: regexPatternProblem(pattern) ? null : new RegExp(pattern, 'i'),
    isTimed: CAN_BACKTRACK.test(pattern),
    timeouts: [],
    slowTexts: new Set(),
  }
  patterns.set(pattern, entry)
  return entry
}

function runWithLimit(pattern: RegExp, texts: readonly string[]): boolean | 'timeout' {
  for (let run = 1; ; run++) {
    const before = process.threadCpuUsage()
    const answer = runOnce(pattern, texts)
    if (answer !== 'timeout' || run === MAX_STARVED_RUNS) return answer
    const { user, system } = process.threadCpuUsage(before)
    if ((user + system) / 1000 > REGEX_TIME_LIMIT_MS / 2) return answer
  }
}

function runOnce(pattern: RegExp, texts: readonly string[]): boolean | 'timeout' {
  sandbox ??= {
    context: createContext(Object.create(null)),
    script: new Script('found = texts.some(text => pattern.test(text))'),
  }
  const { context, script } = sandbox
  Object.assign(context, { pattern, texts, found: undefined })
  try {
    script.runInContext(context, { timeout: REGEX_TIME_LIMIT_MS })
  } catch {
    // Whatever ended it, there is no answer.
  } finally {
    context.texts = []
  }
  // On a busy machine the limit can strike after the test has finished; its answer stands then.
  return context.found ?? 'timeout'
}

/** FNV-1a over the UTF-16 code units. */
function fingerprintOf(texts: readonly string[]): string {
  const text = texts.join('\n')
  let hash = 0x811c9dc5
  for (let index = 0; index < text.length; index++)
    hash = Math.imul(hash ^ text.charCodeAt(index), 0x01000193)
  return `${text.length}:${hash >>> 0}`
}
