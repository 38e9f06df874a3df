/** Sending keeps the copies of mails that have left until their server has them. */
interface UnfiledCopies {
  read(pid: number): Promise<Buffer | null>
  drop(pids: readonly number[]): void
}

let copies: UnfiledCopies = { read: async () => null, drop() {} }

export function provideUnfiledCopies(provided: UnfiledCopies): void {
  copies = provided
}

/** The whole message of a sent mail whose copy is not on its server yet; null for any other mail. */
export function readUnfiledCopy(pid: number): Promise<Buffer | null> {
  return copies.read(pid)
}

/** For mails that the user has deleted for good: their copies would bring them back. */
export function dropUnfiledCopies(pids: readonly number[]): void {
  copies.drop(pids)
}
