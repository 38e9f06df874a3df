import { cutAt } from '#main/foundation/cutText.ts'
import { type ActionContext, isoDateOf } from '../provider.ts'

/** A mail's values are chosen by its sender. They may reach a program as data, never as code or as an option. */

const PLACEHOLDER = /\{\{(\w+)\}\}/g
const CONTROL_CHARACTERS = /[\p{Cc}\u2028\u2029]+/gu

interface Interpreter {
  name: RegExp
  /** Options whose next argument is their value, and so not yet the program. */
  valued?: RegExp
  /** A switch for program text that may be given several times. */
  repeatedCode?: RegExp
}

/** Each reads its first argument that is no option as its program, be that a file, a module or the text itself. */
const INTERPRETERS: readonly Interpreter[] = [
  {
    name: /^(r?bash|r?sh|zsh|dash|ash|yash|[or]?ksh(93)?|mksh|csh|tcsh|nu|xonsh|elvish)$/,
    valued: /^([-+][A-Za-z]*[oO]|--rcfile|--init-file)$/,
  },
  { name: /^fish$/, valued: /^-[dfop]$/, repeatedCode: /^(-[A-Za-z]*[cC]|--(init-)?command)$/ },
  { name: /^osascript$/, valued: /^-[ls]$/, repeatedCode: /^-e$/ },
  { name: /^(python|pythonw|pypy)[\d.]*$/, valued: /^-[WX]$/ },
  {
    name: /^(node(js)?|bun)$/,
    valued: /^(-r|-C|--require|--import|--loader|--input-type|--env-file)$/,
    repeatedCode: /^(-e|-pe?|--eval|--print)$/,
  },
  { name: /^(perl|ruby)[\d.]*$/, valued: /^-[Ir]$/, repeatedCode: /^-[A-Za-z]*[eE]$/ },
  { name: /^php[\d.]*$/, valued: /^-[cdz]$/ },
  { name: /^(octave|guile|swift|groovy|scala|elixir)$/, repeatedCode: /^(-[ec]|--eval)$/ },
  { name: /^lua(jit)?[\d.]*$/, valued: /^-l$/, repeatedCode: /^-e$/ },
]

/** They read program text in any of their arguments, or make a command line of them. */
const READS_ALL_AS_CODE =
  /^(cmd|[gmn]?awk|g?sed|ssh|u?xterm|x-terminal-emulator|[a-z\d]+-terminal(-emulator)?|emacsclient)$/
/** The same, for names that may as well be a word among the arguments of another program. */
const COMMAND_READS_ALL_AS_CODE =
  /^(rsh|mosh|su|runuser|eval|watch|script|flock|parallel|expect|tclsh|tmux|screen|g?make|deno|r|rscript|julia|gdb|ed|ex|vim?|nvim|emacs|sqlite3?|duckdb|psql|mysql|mariadb|sqlcmd|sqlplus|mongo(sh)?|wsl|mshta|forfiles|schtasks|wmic|dc)$/

/** They run a program in a container, behind that one's name and options of many kinds. */
const CONTAINERS = /^(docker|podman)(-compose)?$|^(nerdctl|kubectl)$/

/** They run the program that their arguments name, behind options and this many other arguments. */
const WRAPPERS: readonly { name: RegExp; valued?: RegExp; others?: number }[] = [
  { name: /^(nohup|setsid|time|command|exec|busybox|caffeinate)$/, valued: /^-[foatw]$/ },
  { name: /^(nice|ionice|stdbuf)$/, valued: /^-[ncpioe]$/ },
  { name: /^g?timeout$/, valued: /^-[ks]$/, others: 1 },
  { name: /^(chrt|taskset|chroot)$/, others: 1 },
  { name: /^(sudo|doas)$/, valued: /^-[ughpCDRrtTU]$/ },
  { name: /^xargs$/, valued: /^-[ILnPsdEa]$/ },
]

/** What curl and its like take for the name of a file to send, in a field such as "text={{subject}}". */
const SENDS_A_FILE = /^[@<]|;\s*headers\s*=/i

const PERL = /^perl[\d.]*$|\.p[lm]$/
/** Perl's "<>" opens every argument as a file, and runs it as a command when it has a pipe at an end. */
const OPENS_A_COMMAND = /^\s*[|<>+]|\|\s*$/

export type Refusal =
  /** The script, as it is set up, is unsafe for every mail. */
  | { kind: 'reparsed'; command: string }
  /** This mail's value would be read as an option or as a file of arguments. */
  | { kind: 'option-like'; variable: string; lead: string }

export function renderScriptArguments(
  command: string,
  templates: readonly string[],
  context: ActionContext,
): { args: string[] } | { refusal: Refusal } {
  const name = commandName(command)
  const programText = templates.slice(0, lastProgramArgument(name, templates) + 1)
  if (programText.some(template => template.match(PLACEHOLDER)))
    return { refusal: { kind: 'reparsed', command: name } }

  const values = scriptArgumentValues(context)
  const optionLeads = process.platform === 'win32' ? ['-', '@', '/'] : ['-', '@']
  const isForPerl = [command, ...templates].some(part => PERL.test(commandName(part)))
  const fill = (text: string) => text.replace(PLACEHOLDER, (_, variable) => values.get(variable) ?? '')
  for (const template of templates) {
    const first = template.matchAll(PLACEHOLDER).find(([, variable]) => values.get(variable!))
    const [before = ''] = template.split('{{', 1)
    const value = fill(template.slice(before.length))
    if (first && before.endsWith('=') && SENDS_A_FILE.test(value))
      return { refusal: { kind: 'option-like', variable: first[1]!, lead: value.charAt(0) } }
    if (first && isForPerl && OPENS_A_COMMAND.test(fill(template)))
      return { refusal: { kind: 'option-like', variable: first[1]!, lead: /[|<>+]/.exec(value)?.[0] ?? '|' } }
    const lead = fill(template).charAt(0)
    if (first && fill(template.slice(0, first.index)) === '' && optionLeads.includes(lead))
      return { refusal: { kind: 'option-like', variable: first[1]!, lead } }
  }
  return { args: templates.map(fill) }
}

function commandName(command: string): string {
  return command
    .split(/[/\\]/)
    .at(-1)!
    .toLowerCase()
    .replace(/\.exe$/, '')
}

/**
 * Up to this index the arguments are program text; -1 when all are data. Many programs run another
 * one that stands among their arguments, so an interpreter is looked for at each position.
 */
function lastProgramArgument(command: string, args: readonly string[]): number {
  // With a colon it is an image or a folder.
  const words = args.filter(arg => !arg.includes(':'))
  const commands = CONTAINERS.test(command) ? words.map(commandName) : [command]
  if (commands.some(name => COMMAND_READS_ALL_AS_CODE.test(name))) return args.length - 1
  const inner = args.map((arg, index) => {
    const end = lastInterpretedArgument(commandName(arg), args.slice(index + 1))
    return end < 0 ? -1 : index + 1 + end
  })
  return Math.max(lastInterpretedArgument(command, args), lastWrapperArgument(command, args), ...inner)
}

function lastInterpretedArgument(name: string, args: readonly string[]): number {
  const last = args.length - 1
  if (READS_ALL_AS_CODE.test(name)) return last
  if (name === 'powershell' || name === 'pwsh') {
    const first = args.findIndex(arg => ['file', 'command', 'encodedcommand'].some(isParameter(arg)))
    return first >= 0 && isParameter(args[first]!)('file') ? first + 1 : last
  }
  const interpreter = INTERPRETERS.find(entry => entry.name.test(name))
  if (!interpreter) return -1
  const { valued, repeatedCode } = interpreter
  const program = args.findIndex((_, index) => !isOption(args, index, valued))
  if (program < 0) return last
  const isCodeSwitch = (arg: string) => repeatedCode?.test(arg)
  return args.slice(0, program).some(isCodeSwitch)
    ? Math.max(program, args.findLastIndex(isCodeSwitch) + 1)
    : program
}

/** Up to the name of the program that a wrapper starts, and what that one reads as its program. */
function lastWrapperArgument(name: string, args: readonly string[]): number {
  const wrapper = WRAPPERS.find(entry => entry.name.test(name))
  if (!wrapper && name !== 'env') return -1
  const operands = wrapper
    ? [...args.keys()].filter(index => !isOption(args, index, wrapper.valued)).slice(wrapper.others)
    : [args.findIndex(arg => !/^\w+=/.test(arg))]
  const program = args[operands[0] ?? -1]
  // With options of its own, env may split a text into a command line.
  if (program === undefined || program.startsWith('-')) return args.length - 1
  const next = operands[0]! + 1
  return next + lastProgramArgument(commandName(program), args.slice(next))
}

const isOption = (args: readonly string[], index: number, valued?: RegExp) =>
  /^[-+]/.test(args[index]!) || Boolean(valued?.test(args[index - 1] ?? ''))

/** PowerShell takes any beginning of a parameter's name. */
const isParameter = (arg: string) => (name: string) =>
  /^[-/]./.test(arg) && name.startsWith(arg.slice(1).toLowerCase())

function scriptArgumentValues(context: ActionContext): Map<string, string> {
  const oneLine = (value: string | null | undefined, max: number) =>
    cutAt((value ?? '').replace(CONTROL_CHARACTERS, ' ').trim(), max).trimEnd()
  return new Map([
    ['subject', oneLine(context.subject, 1000)],
    ['from', oneLine(context.from[0]?.address, 320)],
    ['to', oneLine(context.to.map(({ address }) => address).join(','), 2000)],
    ['date', isoDateOf(context)],
    ['mailbox', oneLine(context.mailboxPath, 1000)],
    ['mail_pid', String(context.mailPid)],
    ['preview', oneLine(context.preview, 200)],
  ])
}
