import { spawn } from 'node:child_process'
import { commandLine } from './browser/switches.ts'
import { scriptedSystem, UTF8_LOCALE } from './systems/system.ts'

/** Programs that show a message without the browser, in the order of preference. */
const PROGRAMS: [command: string, args: (title: string, content: string) => string[]][] = [
  [
    'zenity',
    (title, content) => ['--error', '--no-markup', '--width=420', `--title=${title}`, `--text=${content}`],
  ],
  ['kdialog', (title, content) => ['--title', title, '--error', content]],
  ['xmessage', (title, content) => ['-center', '-title', title, content]],
]

/**
 * Tells of an error where no window of the app can: in a box of the system's own, which
 * outlives this process, and on the standard error output.
 */
export function showErrorBox(title: string, content: string): void {
  // The console may lead into the log alone.
  process.stderr.write(`${title}: ${content}\n`)
  if (commandLine.has('headless')) return
  const system = scriptedSystem()
  if (system) system.showError(title, content)
  else if (process.env.DISPLAY || process.env.WAYLAND_DISPLAY) show(PROGRAMS, title, content)
}

function show([program, ...others]: typeof PROGRAMS, title: string, content: string): void {
  if (!program) return
  const [command, args] = program
  const env = { ...process.env, ...UTF8_LOCALE }
  const child = spawn(command, args(title, content), { detached: true, stdio: 'ignore', env })
  child.unref()
  child.once('error', () => show(others, title, content))
}
