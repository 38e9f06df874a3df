/*
 * Runs the user's scripts, either as the action of a rule or as a test from the settings page, and
 * puts the outcome into words. Both ways hand the script to executeScript and translate its
 * ScriptEnd with scriptOutcomeMessage. An action also has to say whether a failure concerns this
 * one mail or the script as a whole, which turnedMailAway decides.
 */
import { errorMessage } from '#main/foundation/failures.ts'
import { t } from '#main/i18n/mainI18n.ts'
import type { TestResult, UserScript } from '../channels.ts'
import { getConfig } from '../configs.ts'
import { type EntryListRule, isBlank, isOutside } from '../entryLists.ts'
import { actionFields, type IntegrationProvider, targetFailure, testContext } from '../provider.ts'
import { executeScript, SCRIPT_TIMEOUT_MS, type ScriptEnd } from './executeScript.ts'

const RESULT = 'settings.integrations.scriptRunner.result'
/**
 * In characters, for script output and for the text of unexpected errors.
 */
const MAX_SHOWN = 200
/** "Not executable" and "not found": the script did not choose these. */
const BROKEN_SCRIPT_CODES = [126, 127]

/**
 * In the checks, true marks a field as wrong.
 */
export const SCRIPT_RULE: EntryListRule = {
  key: 'scripts',
  // A missing passEmailData counts as "none" and passes; a value such as "file" is in no list and
  // is marked.
  checks: ({ name, command, timeoutMs, passEmailData }) => ({
    name: isBlank(name),
    command: isBlank(command),
    timeout: isOutside(timeoutMs, SCRIPT_TIMEOUT_MS.min, SCRIPT_TIMEOUT_MS.max),
    passEmailData: !['none', 'env', 'stdin_json'].includes(String(passEmailData || 'none')),
  }),
}

export const scriptRunnerProvider: IntegrationProvider = {
  name: 'Script Runner',
  description: 'Execute local scripts and commands when automation rules trigger.',

  async executeAction(value, context) {
    const { securityAcknowledged, scripts } = getConfig('script_runner').settings
    // This and the next three checks end in targetFailure, as what they miss lies in the setup and
    // not in the mail.
    if (!securityAcknowledged) return targetFailure(t(`${RESULT}.notAcknowledged`))
    const { scriptId } = actionFields(value, 'scriptId')
    if (!scriptId) return targetFailure(t(`${RESULT}.noScript`))
    const script = scripts?.find(({ id }) => id === scriptId)
    if (!script) return targetFailure(t(`${RESULT}.scriptNotFound`))
    const { name } = script
    if (!script.enabled) return targetFailure(t(`${RESULT}.scriptDisabled`, { name }))

    try {
      // A script that fails does not throw but comes back as an outcome. The catch is for a
      // damaged record, such as a command that is no string, on which path.resolve throws.
      const result = await executeScript(script, context)
      if (result.outcome === 'ok') return { success: true }
      const reason = scriptOutcomeMessage(result, script.command)
      console.warn(`[script-runner] "${name}": ${reason}`)
      return {
        success: false,
        error: [t(`${RESULT}.actionFailed`, { name, reason }), ...outputLine('stderr', result.stderr)].join(
          ' ',
        ),
        failureScope: turnedMailAway(result) ? 'item' : 'target',
      }
    } catch (error) {
      console.warn(`[script-runner] "${name}": ${errorMessage(error)}`)
      return targetFailure(t(`${RESULT}.actionFailed`, { name, reason: unexpected(error) }))
    }
  },
}

/** Runs a script, which need not be stored, with a made-up mail. */
export async function testScript(script: UserScript | undefined): Promise<TestResult> {
  // Looks at the switch, not at the acknowledgement that executeAction asks for.
  if (!getConfig('script_runner').enabled) return { success: false, message: t(`${RESULT}.notAcknowledged`) }
  if (!script?.command) return { success: false, message: t(`${RESULT}.noCommand`) }
  try {
    const result = await executeScript(script, testContext({ preview: 'This is a test execution.' }))
    const success = result.outcome === 'ok'
    const stream = success ? 'stdout' : 'stderr'
    // An outcome from before the start, such as "not-found", has no streams, so the message is
    // then one line.
    const lines = [scriptOutcomeMessage(result, script.command), ...outputLine(stream, result[stream])]
    return { success, message: lines.join('\n') }
  } catch (error) {
    return { success: false, message: unexpected(error) }
  }
}

/**
 * Gives a list so that callers can spread it: absent or empty output adds no line.
 */
const outputLine = (stream: 'stdout' | 'stderr', text?: string) =>
  text ? [t(`${RESULT}.${stream}`, { output: text.slice(0, MAX_SHOWN) })] : []

const unexpected = (error: unknown) =>
  t(`${RESULT}.unexpected`, { error: errorMessage(error).slice(0, MAX_SHOWN) })

/**
 * Exit code 1 counts as the script's verdict on this mail and gives "item"; 127 gives "target". An
 * "option-like" refusal depends on the mail's values, while "reparsed" would meet every mail.
 * Timeouts and signals count against the script.
 */
function turnedMailAway(end: ScriptEnd): boolean {
  if (end.outcome === 'arguments') return end.refusal.kind === 'option-like'
  return end.outcome === 'exit' && !BROKEN_SCRIPT_CODES.includes(end.exitCode)
}

function scriptOutcomeMessage(end: ScriptEnd, command: string): string {
  switch (end.outcome) {
    case 'exit':
      return t(`${RESULT}.exit`, { code: end.exitCode })
    case 'timeout':
      // Rounded to whole seconds: 10000 gives 10, and 1500 gives 2.
      return t(`${RESULT}.timeout`, { seconds: Math.round(end.timeoutMs / 1000) })
    case 'signal':
      return t(`${RESULT}.signal`, { signal: end.signal })
    case 'needs-program':
      return t(`${RESULT}.needsProgram`, { type: end.type })
    case 'spawn':
      return t(`${RESULT}.spawn`, { error: end.error })
    case 'not-found':
      // The path as the user entered it, since this outcome carries none.
      return t(`${RESULT}.notFound`, { path: command })
    case 'arguments':
      return end.refusal.kind === 'reparsed'
        ? t(`${RESULT}.argumentReparsed`, { command: end.refusal.command })
        : t(`${RESULT}.argumentOptionLike`, { variable: end.refusal.variable, lead: end.refusal.lead })
    default:
      // Serves "ok", "output" and "stopped", whose names are also their translation keys. A new
      // outcome without a case needs a text under its own name.
      return t(`${RESULT}.${end.outcome}`)
  }
}
