import { existsSync } from 'node:fs'
import { dirname, join } from 'node:path'

/** True when this code runs from the bundle and not from the sources. */
export const isBundled = !import.meta.filename.endsWith('.ts')

/** The folder that holds package.json. */
export function findAppFolder(): string {
  let folder = import.meta.dirname
  while (!existsSync(join(folder, 'package.json'))) {
    const parent = dirname(folder)
    if (parent === folder) throw new Error('The app has no package.json')
    folder = parent
  }
  return folder
}
