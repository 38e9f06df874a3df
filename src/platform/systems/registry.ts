import { outputOf } from './scripts.ts'
import { windowsProgram } from './windowsProgram.ts'

/** What the tool prints, with letters beyond ASCII spoiled; null when it fails, as for what is not there. */
export const registry = (...args: string[]) => outputOf([windowsProgram('reg.exe'), args])
