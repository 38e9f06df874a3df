import { enableCompileCache } from 'node:module'
import path from 'node:path'
import { errorMessage, guarded } from '#main/foundation/failures.ts'
import { overrideConsole, startLog } from '#main/foundation/log/Logger.ts'
import { provideSettings } from '#main/foundation/settings.ts'
import { setupLinuxDevModeIcon } from '#main/runtime/developmentRun.ts'
import { firstWindowLook } from '#main/runtime/mainWindowState.ts'
import { store } from '#main/runtime/Store.ts'
import { closeDebugSurface } from '#main/security/guards/DebugSurfaceGuard.ts'
import { installIpcSenderGuard } from '#main/security/guards/IpcSenderGuard.ts'
import { app } from '#platform/app.ts'
import { redirectToDemoProfile } from './demoProfile.ts'

/**
 * The app begins here. What this module imports delays the first window, so the
 * rest loads while the browser comes up.
 */

// Settings, database key and database have to come from one folder.
redirectToDemoProfile()
// No channel may ever answer before its callers are checked.
installIpcSenderGuard()
closeDebugSurface()
provideSettings(store)

if (await isOnlyInstance()) {
  // A link can be handed over while the rest still loads.
  const links = [...process.argv]
  const stopListening = app.on('second-instance', argv => links.push(...argv))
  overrideConsole()
  startLog({ logsPath: path.join(app.getPath('userData'), 'logs'), isPackaged: app.isPackaged })
  setupLinuxDevModeIcon()
  app.startBrowser(firstWindowLook())
  // The less work the loading is, the less it slows the browser down.
  if (app.isPackaged) enableCompileCache(path.join(app.appPath, 'dist', 'compiled'))
  const { startUp } = await import('./startup.ts')
  stopListening()
  await startUp(links)
} else {
  // The running instance has got this one's arguments.
  app.exit(0)
}

/** Nothing has been loaded yet that could translate what went wrong. */
async function isOnlyInstance(): Promise<boolean> {
  try {
    return await app.requestSingleInstanceLock()
  } catch (error) {
    const { showErrorBox } = await import('#platform/errorBox.ts')
    const folder = guarded('No profile folder:', () => app.getPath('userData'), '')
    showErrorBox(
      'Pendravell could not start',
      'It cannot write to its own folder. Check whether the disk is full or write-protected, and who owns ' +
        `the folder.\n\n${[folder, errorMessage(error)].join('\n')}`,
    )
    process.exit(1)
  }
}
