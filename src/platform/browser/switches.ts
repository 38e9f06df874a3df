/*
 * Splits the process's own arguments into names and values and keeps two maps: all that were
 * given, and those the browser should hear of. `commandLine` reads and changes them, and
 * `browserSwitches` turns the second back into arguments, so changes must come before it is
 * called.
 */
import type { App } from '../types.ts'

/** Switches of the app's own command line that concern the browser as well. */
const PASSED_ON = ['headless', 'no-sandbox']

const endOfSwitches = process.argv.indexOf('--')

const given = new Map(
  process.argv
    .slice(2, endOfSwitches < 0 ? undefined : endOfSwitches)
    .filter(argument => argument.startsWith('--'))
    .map(argument => {
      const [name = '', ...value] = argument.slice(2).split('=')
      // Joining again keeps later equals signs: `--a=b=c` gives the value `b=c`.
      return [name, value.join('=')] as const
    }),
)
const forBrowser = new Map([...given].filter(([name]) => PASSED_ON.includes(name)))

export const commandLine: App['commandLine'] = {
  append(name, value = '') {
    forBrowser.set(name, value)
  },
  remove(name) {
    forBrowser.delete(name)
    given.delete(name)
  },
  has: name => forBrowser.has(name) || given.has(name),
  get: name => forBrowser.get(name) ?? given.get(name) ?? '',
}

export function browserSwitches(): string[] {
  return [...forBrowser].map(([name, value]) => (value ? `--${name}=${value}` : `--${name}`))
}
