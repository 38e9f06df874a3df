/*
 * Serves the app on macOS through the system's command-line tools: osascript for dialogs,
 * notifications and Touch ID, ioreg for the state of the session, and a launch agent file for the
 * start at login. Script bodies are wrapped by one function, take their values from an environment
 * variable as JSON and print their answer as JSON. Values thus never become part of the script's
 * source.
 */
import { execFile } from 'node:child_process'
import { existsSync, mkdirSync, rmSync, writeFileSync } from 'node:fs'
import { homedir } from 'node:os'
import { dirname, join } from 'node:path'
import { promisify } from 'node:util'
import type { Biometrics } from '../types.ts'
import { INPUT_VARIABLE, outputOf, runScript, type Script, startScript } from './scripts.ts'
import type { ScriptedSystem, SessionState } from './system.ts'

/**
 * Has to stay well below the 60 seconds between two reports that power.ts takes for a sleep.
 */
const SESSION_EVERY_MS = 5_000
const AGENT_LABEL = 'pendravell.login'

/** JavaScript for Automation; `body` has `input` and `app`, and returns the answer. */
const automation = (body: string): Script => [
  '/usr/bin/osascript',
  [
    '-l',
    'JavaScript',
    '-e',
    `function run() {
      const input = JSON.parse($.NSProcessInfo.processInfo.environment.objectForKey('${INPUT_VARIABLE}').js)
      const app = Application.currentApplication()
      app.includeStandardAdditions = true
      return JSON.stringify((() => { ${body} })())
    }`,
  ],
]

/**
 * The answer is a list in every case: concat wraps a single path and leaves several as they are,
 * and cancelling gives an empty list rather than an error. A filter with '*' lifts the limit on
 * types, which applies to opening files only.
 */
const CHOOSE_FILES = `
  const USER_CANCELED = -128
  const options = {}
  if (input.title) options.withPrompt = input.title
  if (input.folder) options.defaultLocation = Path(input.folder)
  if (input.kind === 'save') options.defaultName = input.name
  else options.multipleSelectionsAllowed = input.multiple
  const types = input.filters.flatMap(filter => filter.extensions)
  if (input.kind === 'open' && types.length > 0 && !types.includes('*')) options.ofType = types
  app.activate()
  try {
    const command = { open: 'chooseFile', folder: 'chooseFolder', save: 'chooseFileName' }[input.kind]
    return [].concat(app[command](options)).map(path => path.toString())
  } catch (error) {
    if (error.errorNumber === USER_CANCELED) return []
    throw error
  }`

const SHOW_ERROR = `app.activate(); app.displayAlert(input.title, { message: input.content, as: 'critical' })`

const NOTIFY = `app.displayNotification(input.body, { withTitle: input.title })`

/**
 * A beginning without an end: the two scripts below continue it, each with a context of its own.
 */
const TOUCH_ID = `
  ObjC.import('LocalAuthentication')
  const WITH_BIOMETRICS = 1
  const context = $.LAContext.alloc.init`

const CAN_PROMPT = `${TOUCH_ID}
  return context.canEvaluatePolicyError(WITH_BIOMETRICS, null)`

/**
 * The reply arrives through a callback, so the script keeps the run loop turning in steps of 0.1
 * seconds until there is an answer. That is true for the owner, otherwise the text of the error.
 */
const PROMPT = `${TOUCH_ID}
  let answer
  context.evaluatePolicyLocalizedReasonReply(WITH_BIOMETRICS, input.reason, (isOwner, error) => {
    answer = isOwner ? true : error.localizedDescription.js
  })
  while (answer === undefined) $.NSRunLoop.currentRunLoop.runUntilDate($.NSDate.dateWithTimeIntervalSinceNow(0.1))
  return answer`

const run = promisify(execFile)
const agentFile = () => join(homedir(), 'Library', 'LaunchAgents', `${AGENT_LABEL}.plist`)

export const macOS: ScriptedSystem = {
  chooseFiles: choice => runScript(automation(CHOOSE_FILES), choice),
  open: target => run('/usr/bin/open', [target]),
  showError: (title, content) => void startScript(automation(SHOW_ERROR), { title, content }, 'ignore'),

  leaveNotification: notification => void startScript(automation(NOTIFY), notification, 'ignore'),

  // Polls for as long as the process lives, without keeping it alive. A failed reading skips one
  // report and the next is still tried; only the first failure is logged.
  watchSession(report) {
    let hasWarned = false
    setInterval(() => {
      readSession().then(report, error => {
        if (!hasWarned) console.warn('The lock screen is not noticed:', (error as Error).message)
        hasWarned = true
      })
    }, SESSION_EVERY_MS).unref()
  },

  launchesAtLogin: () => existsSync(agentFile()),
  // Without a command the agent is removed, which also succeeds when there is none. Writing the
  // file starts nothing now; launchd reads it at the next login.
  launchAtLogin(command) {
    if (!command) return rmSync(agentFile(), { force: true })
    mkdirSync(dirname(agentFile()), { recursive: true })
    writeFileSync(agentFile(), launchAgent(command))
  },
}

export const touchId: Biometrics = {
  // The script prints JSON, so the comparison is with the text 'true'. No output counts as no.
  canPrompt: () => outputOf(automation(CAN_PROMPT))?.trim() === 'true',
  async prompt(reason) {
    const answer = await runScript<true | string>(automation(PROMPT), { reason })
    // Anything but true is the error text from the script, and becomes the message of the
    // rejection.
    if (answer !== true) throw new Error(answer)
  },
}

async function readSession(): Promise<SessionState> {
  const [input, root] = await Promise.all([
    run('/usr/sbin/ioreg', ['-r', '-c', 'IOHIDSystem', '-d', '1']),
    run('/usr/sbin/ioreg', ['-n', 'Root', '-d', '1', '-w', '0']),
  ])
  // Counted in nanoseconds: 12345678901 gives 12 whole seconds. If the entry is missing, the user
  // counts as active just now.
  const idleNanoseconds = Number(/"HIDIdleTime" = (\d+)/.exec(input.stdout)?.[1] ?? 0)
  return {
    idleSeconds: Math.floor(idleNanoseconds / 1e9),
    isLocked: isSessionLocked(root.stdout, process.getuid!()),
  }
}

/** The registry lists the sessions of all users who are logged in, and those in the background are locked. */
export function isSessionLocked(registry: string, userId: number): boolean {
  // The word boundary keeps user 501 from matching the session of user 5012.
  const isOwn = new RegExp(`"kCGSSessionUserIDKey"=${userId}\\b`)
  // Splitting between the entries ties the lock to its own session, so another user's locked one
  // doesn't count. An entry without the lock key is unlocked.
  return registry
    .split('},{')
    .some(session => isOwn.test(session) && session.includes('"CGSSessionScreenIsLocked"=Yes'))
}

function launchAgent(command: string[]): string {
  // The ampersand has to go first; otherwise '<' would turn into '&lt;' and then into '&amp;lt;'.
  const words = command.map(
    word => `<string>${word.replaceAll('&', '&amp;').replaceAll('<', '&lt;')}</string>`,
  )
  // Each word is an argument of its own, so spaces in a path need no quoting. AbandonProcessGroup
  // lets processes that the command started live on after it ends.
  return `<?xml version="1.0" encoding="UTF-8"?>
<plist version="1.0"><dict>
  <key>Label</key><string>${AGENT_LABEL}</string>
  <key>ProgramArguments</key><array>${words.join('')}</array>
  <key>RunAtLoad</key><true/>
  <key>AbandonProcessGroup</key><true/>
</dict></plist>
`
}
