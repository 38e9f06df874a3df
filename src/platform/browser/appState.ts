import { mkdirSync } from 'node:fs'
import { homedir, tmpdir } from 'node:os'
import { join } from 'node:path'
import { Emitter } from '../emitter.ts'
import type { AppEvents, PathName } from '../types.ts'
import { linuxConfigFolder, userFolder } from './userFolders.ts'

/** What `app` and the windows share. */
export const appEvents = new Emitter<AppEvents>()

const APP_NAME = 'Pendravell'

let madeFolder = ''
let userData: string | null = null

export function setUserData(path: string): void {
  userData = path
}

export function pathOf(name: PathName): string {
  switch (name) {
    case 'userData':
      userData ??= join(configFolder(), APP_NAME)
      // Whoever stores many files asks for each of them.
      if (madeFolder !== userData) mkdirSync(userData, { recursive: true, mode: 0o700 })
      madeFolder = userData
      return userData
    case 'temp':
      return tmpdir()
    case 'home':
      return homedir()
    case 'pictures':
      return userFolder('PICTURES', 'Pictures')
    case 'downloads':
      return userFolder('DOWNLOAD', 'Downloads')
    case 'desktop':
      return userFolder('DESKTOP', 'Desktop')
    case 'documents':
      return userFolder('DOCUMENTS', 'Documents')
  }
}

function configFolder(): string {
  if (process.platform === 'win32') return process.env.APPDATA ?? join(homedir(), 'AppData', 'Roaming')
  if (process.platform === 'darwin') return join(homedir(), 'Library', 'Application Support')
  return linuxConfigFolder()
}
