import type { FileFilter } from '../types.ts'
import { macOS } from './macOS.ts'
import { windowsSystem } from './windowsSystem.ts'

interface FileChoice {
  kind: 'open' | 'save' | 'folder'
  title: string
  /** Where the dialog begins and what it proposes; either may be empty. */
  folder: string
  name: string
  multiple: boolean
  filters: FileFilter[]
}

export interface SessionState {
  idleSeconds: number
  isLocked: boolean
  /** Windows only: the session is asked whether it may end, or does end. */
  ending?: 'asked' | 'begun' | null
}

/** What Linux offers over D-Bus and in desktop files, these systems offer through programs of their own. */
export interface ScriptedSystem {
  /** None when the user cancels. */
  chooseFiles(choice: FileChoice): Promise<string[]>
  open(pathOrUrl: string): Promise<unknown>
  /** The box outlives this process. */
  showError(title: string, content: string): void
  /** Returns whether the user clicked it. Absent where a notification would seem to come from another program. */
  notify?(notification: { title: string; body: string }): Promise<boolean>
  /** It outlives this process, and may seem to come from another program. */
  leaveNotification(notification: { title: string; body: string }): void
  /** Reports every few seconds for as long as the app runs. */
  watchSession(report: (state: SessionState) => void): void
  launchesAtLogin(): boolean
  /** Null ends it. */
  launchAtLogin(command: string[] | null): void
  /** Where a program without an installer can offer itself for addresses such as "mailto:". */
  schemes?: {
    offer(scheme: string, command: string[]): void
    withdraw(scheme: string): void
    isChosen(scheme: string): boolean
  }
}

/** Nothing on Linux. */
export function scriptedSystem(): ScriptedSystem | undefined {
  if (process.platform === 'darwin') return macOS
  return process.platform === 'win32' ? windowsSystem : undefined
}

/** For Linux programs that would otherwise refuse umlauts and the like where the user's locale is missing. */
export const UTF8_LOCALE = { LC_ALL: 'C.UTF-8' }
