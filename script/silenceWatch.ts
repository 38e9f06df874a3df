import { isMainThread } from 'node:worker_threads'

// Loaded into the process of every test file. A test that fails may leave a server open, and its
// process would then hold up the run for good. One that still has tests to run reports more often.

const LONGEST_SILENCE_MS = 8 * 60_000

if (isMainThread) {
  let written = 0
  setInterval(() => {
    if (process.stdout.bytesWritten === written) {
      console.error('The process does not end. It holds:', process.getActiveResourcesInfo())
      process.exit(1)
    }
    written = process.stdout.bytesWritten
  }, LONGEST_SILENCE_MS).unref()
}
