import { app } from '#platform/app.ts'

/** Loaded before the app's own sources: they take the pages and settings of the build made for the tests. */
Object.assign(app, { appPath: process.env.TEST_APP_FOLDER })
