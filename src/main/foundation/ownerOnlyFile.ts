import { open } from 'node:fs/promises'

/** For secrets. A file that is there already loses its wider rights before it gets the content. */
export async function writeOwnerOnlyFile(path: string, content: string | Uint8Array): Promise<void> {
  const file = await open(path, 'w', 0o600)
  try {
    // Some file systems, such as those of USB sticks, know no rights.
    await file.chmod(0o600).catch(() => {})
    await file.writeFile(content)
    // The user may pull the stick out next.
    await file.sync()
  } finally {
    await file.close()
  }
}
