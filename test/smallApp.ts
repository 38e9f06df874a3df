import { app } from '#platform/app.ts'
import { windows } from '#platform/windows.ts'

/** The least that is an app: one window, and a line for each thing that happens to it. */
const [folder = ''] = process.argv.slice(2)

app.setPath('userData', folder)
app.on('second-instance', (argv, workingDirectory) => {
  console.log('second', JSON.stringify({ argv: argv.slice(3), workingDirectory }))
})
app.on('before-quit', () => console.log('quitting'))
app.on('window-all-closed', () => app.quit())
process.on('SIGTERM', () => app.quit())
if (await app.requestSingleInstanceLock()) {
  app.startBrowser()
  await app.whenReady()
  await windows.create({}).loadHTML('<title>Small</title>')
  console.log('ready')
} else {
  app.exit(0)
}
