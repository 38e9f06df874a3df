import fs from 'node:fs'
import path from 'node:path'
import { app } from '#platform/app.ts'

/** A file below the app's `src` folder. */
export function resolveAssetPath(...segments: string[]): string {
  return path.join(app.appPath, 'src', ...segments)
}

export function shouldOpenDevTools(): boolean {
  return !app.isPackaged && ['1', 'true'].includes(process.env.PENDRAVELL_DEVTOOLS ?? '')
}

/**
 * Gives a development run on Linux its own icon and scheme handler. Call it before the
 * browser starts, which takes the class of all its windows with it.
 */
export function setupLinuxDevModeIcon(): void {
  if (app.isPackaged || process.platform !== 'linux') return
  const windowClass = 'pendravell-dev'
  const entry = [
    '[Desktop Entry]',
    'Type=Application',
    'Name=Pendravell (Dev)',
    `Icon=${resolveAssetPath('pages', 'icon.svg')}`,
    `Exec=${process.execPath} "${process.argv[1]}" %u`,
    'Terminal=false',
    'NoDisplay=true',
    `StartupWMClass=${windowClass}`,
    'MimeType=x-scheme-handler/pendravell;',
  ]
  try {
    const folder = path.join(app.getPath('home'), '.local', 'share', 'applications')
    fs.mkdirSync(folder, { recursive: true })
    fs.writeFileSync(path.join(folder, `${windowClass}.desktop`), `${entry.join('\n')}\n`, { mode: 0o644 })
    app.commandLine.append('class', windowClass)
  } catch (error) {
    console.warn('[icon] Could not set up Linux dev desktop entry:', error)
  }
}
