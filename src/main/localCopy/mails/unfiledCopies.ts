type CopyReader = (pid: number) => Promise<Buffer | null>

let readCopy: CopyReader = async () => null

/** Sending keeps the copies of mails that have left until their server has them. */
export function provideUnfiledCopies(reader: CopyReader): void {
  readCopy = reader
}

/** The whole message of a sent mail whose copy is not on its server yet; null for any other mail. */
export const readUnfiledCopy: CopyReader = pid => readCopy(pid)
