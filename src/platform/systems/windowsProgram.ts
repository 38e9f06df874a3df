import { join } from 'node:path'

/** A program of Windows by its whole path: a bare name could start a file that somebody left in the working folder. */
export function windowsProgram(name: string): string {
  return join(process.env.SystemRoot || 'C:\\Windows', 'System32', name)
}

export const powerShellProgram = (): string => windowsProgram('WindowsPowerShell/v1.0/powershell.exe')
