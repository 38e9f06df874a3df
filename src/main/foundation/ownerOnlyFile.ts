import { writeFileOntoStick } from './moveFile.ts'

/** For secrets, such as the one copy of a key. */
export function writeOwnerOnlyFile(path: string, content: string | Uint8Array): Promise<void> {
  return writeFileOntoStick(path, content, 0o600)
}
