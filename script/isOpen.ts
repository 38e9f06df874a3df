import { pathOf } from '#platform/browser/appState.ts'
import { isInUse } from '#platform/singleInstance.ts'

// Ends without an error when the app is open.
process.exit((await isInUse(pathOf('userData'))) ? 0 : 1)
