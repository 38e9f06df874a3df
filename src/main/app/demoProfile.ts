import fs from 'node:fs'
import path from 'node:path'
import { app } from '#platform/app.ts'

/**
 * Lets a development build run on a profile of its own, so that screenshots show
 * no real mail. Must come before anything reads the user-data folder: settings,
 * database key and database have to stay together.
 */
export function redirectToDemoProfile(): void {
  const name = app.isPackaged ? '' : process.env.ZV_DEMO_PROFILE?.trim()
  if (!name) return
  try {
    const folder = path.resolve(app.getPath('userData'), '..', name)
    fs.mkdirSync(folder, { recursive: true })
    app.setPath('userData', folder)
    console.log('[demo] userData redirected to', folder)
  } catch (error) {
    console.error('[demo] could not redirect userData:', error)
    app.exit(1)
  }
}
