/** A name of its own for each folder. Few systems need one, so the start does not wait for an import of the hashes. */
export function folderDigest(folder: string): string {
  return process.getBuiltinModule('node:crypto').createHash('sha256').update(folder).digest('hex')
}
