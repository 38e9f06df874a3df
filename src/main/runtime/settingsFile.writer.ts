// Run by settingsFile.test.ts, which kills it: writes without a pause.
import { createFileStore } from './settingsFile.ts'

const store = createFileStore(process.argv[2]!)
for (let count = 0; ; count++) {
  store.replace({ count, filler: String(count % 10).repeat(200_000) })
  if (count === 0) process.send?.('started')
}
