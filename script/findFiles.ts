import { glob } from 'node:fs/promises'

/** The project's files with this ending; with paths only those that are or lie below one of them. */
export async function findFiles(ending: string, paths: string[]): Promise<string[]> {
  const found: string[] = []
  for await (const file of glob(`{src,test,script}/**/*${ending}`)) {
    if (!paths.length || paths.some(path => file === path || file.startsWith(`${path}/`))) found.push(file)
  }
  return found.sort()
}
