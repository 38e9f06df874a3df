/*
 * Runs the Windows and macOS implementations on a Unix machine, with shell scripts in place of
 * powershell.exe and reg.exe. SystemRoot and HOME point to one temporary folder, where those
 * programs are looked up and the login item of macOS is written. A test installs the script it
 * needs, calls the app's modules, and checks what they return or what the script recorded. The
 * folder and the changed `process.platform` are shared, so a Windows test has to install its own
 * program first, which replaces the one before.
 */
import assert from 'node:assert/strict'
import { execFileSync } from 'node:child_process'
import { mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { dirname, join } from 'node:path'
import { after, test } from 'node:test'
import { eventually } from '#test/pages/hands.ts'
import { appEvents, pathOf } from '../browser/appState.ts'
import { showOpenDialog, showSaveDialog } from '../fileDialogs.ts'
import { notifications } from '../notifications.ts'
import { opener } from '../opener.ts'
import { power } from '../power.ts'
import { isSessionLocked, macOS } from './macOS.ts'
import { INPUT_VARIABLE } from './scripts.ts'
import { windowsSystem } from './windowsSystem.ts'

const folder = mkdtempSync(join(tmpdir(), 'pendravell-systems-'))
after(() => rmSync(folder, { recursive: true }))
// `windowsProgram` reads SystemRoot at each call, so setting it after the imports is early enough.
Object.assign(process.env, { SystemRoot: folder, HOME: folder })

const EXPLORER = String.raw`HKCU\Software\Microsoft\Windows\CurrentVersion\Explorer`
/**
 * Quotes and `$( )` mean something to a shell and to PowerShell, `&` and `<` to XML, and the
 * umlaut shows whether the encodings agree.
 */
const HOSTILE = `Ümlaut '; $(calc) "x" & <y>`

/** Stands in for PowerShell: keeps what it was given, and then does as it is told. */
function standIn(then: string): () => { script: string; input: unknown } {
  const program = join(folder, 'System32/WindowsPowerShell/v1.0/powershell.exe')
  mkdirSync(dirname(program), { recursive: true })
  // `$5` is the encoded script, because `powerShell` puts four switches before it; another number
  // of switches breaks this. Neither base64 nor the output of `JSON.stringify` contains a line
  // break, so one line for each is enough to read them back.
  const keep = `printf '%s\\n%s' "$5" "$${INPUT_VARIABLE}" > "$0.given"`
  writeFileSync(program, `#!/bin/sh\n${keep}\n${then}\n`, { mode: 0o755 })
  // Nothing sets the platform back, so the tests that follow see win32 too.
  Object.defineProperty(process, 'platform', { value: 'win32' })
  return () => {
    const [script, input] = readFileSync(`${program}.given`, 'utf8').split('\n')
    return { script: Buffer.from(script!, 'base64').toString('utf16le'), input: JSON.parse(input!) }
  }
}

/** Stands in for the registry, with a file for each value. Returns a way to set one. */
function standInRegistry(): (key: string, name: string, typeAndData: string) => void {
  const values = mkdtempSync(join(folder, 'registry-'))
  const program = join(folder, 'System32/reg.exe')
  mkdirSync(dirname(program), { recursive: true })
  // The arguments come in the order `query KEY /v NAME` or `add KEY /v NAME /d DATA /f`, so `$2`
  // is the key, `$4` the name and `$6` the data. Backslashes become underscores to make one file
  // name. `cat` and `rm` fail for a file that is not there, and that exit code makes `registry`
  // return null.
  const script = String.raw`#!/bin/sh
file="${values}/$(printf %s "$2 $4" | tr '\\' _)"
case $1 in
  query) cat "$file" ;;
  add) printf '    %s    REG_SZ    %s\r\n' "$4" "$6" > "$file" ;;
  delete) rm "$file" ;;
esac
`
  writeFileSync(program, script, { mode: 0o755 })
  Object.defineProperty(process, 'platform', { value: 'win32' })
  return (key, name, typeAndData) =>
    writeFileSync(
      join(values, `${key} ${name}`.replaceAll('\\', '_')),
      `\r\n${key}\r\n    ${name}    ${typeAndData}\r\n\r\n`,
    )
}

test('a file name reaches the dialog of Windows as data, never as a part of its script', async () => {
  const given = standIn(String.raw`printf '%s\r\n' '["C:\\Mäil.eml"]'`)
  const filters = [{ name: 'Mail', extensions: ['eml', 'emlx'] }]
  assert.equal(await showSaveDialog({ defaultPath: join(folder, HOSTILE), filters }), 'C:\\Mäil.eml')
  assert.partialDeepStrictEqual(given().input, {
    kind: 'save',
    folder,
    name: HOSTILE,
    filter: 'Mail|*.eml;*.emlx',
  })
  assert.match(given().script, /ShowDialog/)
  assert.doesNotMatch(given().script, /calc/)

  standIn('echo []')
  assert.equal(await showOpenDialog({ directory: true }), null)
})

test('what Windows cannot open is reported with its reason', async () => {
  standIn('echo No application is associated >&2; exit 1')
  assert.equal(await opener.openPath('/notes.xyz'), 'No application is associated')
  // A program that prints nothing has its answer parsed as null, which counts as success here.
  standIn('')
  assert.equal(await opener.openPath('/notes.txt'), '')
})

test('a notification that outlives the app starts apart from it', () => {
  const given = standIn('')
  notifications.create({ title: HOSTILE, body: 'Later', outlivesApp: true }).show()
  const { program, args, title } = given().input as { program: string; args: string[]; title: string }
  assert.equal(title, HOSTILE)
  assert.match(Buffer.from(args.at(-1)!, 'base64').toString('utf16le'), /ShowBalloonTip/)
  // The inner command has to stay below the 2,048 characters that `START_APART` allows. The length
  // of the temporary folder differs between machines, so it is taken off.
  assert.ok(args.join(' ').length + program.length - folder.length < 2_000)
})

test("the user's folders are found where Windows has them now, and none is made up", () => {
  const setValue = standInRegistry()
  const moved = join(folder, 'On another disk')
  mkdirSync(moved)
  const key = `${EXPLORER}\\User Shell Folders`
  // `%SystemRoot%` expands to the temporary folder, so this value leads to `moved`. The next one
  // has the replacement character in it that a spoiled letter leaves, and the pictures have no
  // value; both end at the folder under HOME.
  setValue(key, '{374DE290-123F-4565-9164-39C4925E467B}', 'REG_EXPAND_SZ    %SystemRoot%/On another disk')
  setValue(key, 'Personal', 'REG_SZ    /B\ufffdro')
  assert.deepEqual(
    [pathOf('downloads'), pathOf('documents'), pathOf('pictures')],
    [moved, join(folder, 'Documents'), join(folder, 'Pictures')],
  )
})

test('a start at login that the Task Manager has switched off can be switched on again', () => {
  const setValue = standInRegistry()
  const judge = (data: string) =>
    setValue(`${EXPLORER}\\StartupApproved\\Run`, 'Pendravell', `REG_BINARY    ${data}`)
  const command = ['node.exe', 'main.ts']
  windowsSystem.launchAtLogin(command)
  // The first byte decides: 02 is even, so the entry counts as on; 03 below is odd, so it is off
  // until `launchAtLogin` deletes the note.
  judge('020000000000000000000000')
  assert.ok(windowsSystem.launchesAtLogin())
  judge('03000000A0B1C2D3E4F5DA01')
  assert.ok(!windowsSystem.launchesAtLogin())
  windowsSystem.launchAtLogin(command)
  assert.ok(windowsSystem.launchesAtLogin())
  windowsSystem.launchAtLogin(null)
  assert.ok(!windowsSystem.launchesAtLogin())
})

test('the end of a Windows session is told before it comes, also when the watching program had to be started again', async t => {
  const states = ['"ending":"asked"', '"ending":null', '"ending":"begun"']
  // The program prints three lines and ends, and its end sets off the restart after five seconds.
  // The null in between must tell nothing, so one run makes two events and two runs make four.
  standIn(states.map(state => `echo '{"idleSeconds":1,"isLocked":false,${state}}'`).join('\n'))
  const told: string[] = []
  for (const name of ['query-session-end', 'session-end'] as const)
    t.after(appEvents.on(name, () => told.push(name)))
  power.on('shutdown', () => {})
  await eventually(() => told.length === 2, 'both')
  assert.deepEqual(told, ['query-session-end', 'session-end'])
  await eventually(() => told.length === 4, 'both again')
})

test('the locked screen of another user of a Mac does not count', () => {
  // 5010 begins with 501, so comparing only the start of the number would mix up the two users.
  const registry = `"IOConsoleUsers" = ({"CGSSessionScreenIsLocked"=Yes,"kCGSSessionUserIDKey"=5010},{"kCGSSessionUserIDKey"=501})`
  assert.deepEqual([isSessionLocked(registry, 501), isSessionLocked(registry, 5010)], [false, true])
})

test('the login item of macOS is a property list with the command word for word', () => {
  macOS.launchAtLogin(['/opt/node', HOSTILE])
  assert.ok(macOS.launchesAtLogin())
  const read = `import json, plistlib, sys; print(json.dumps(plistlib.load(open(sys.argv[1], 'rb'))))`
  const file = join(folder, 'Library/LaunchAgents/pendravell.login.plist')
  const agent = JSON.parse(execFileSync('/usr/bin/python3', ['-c', read, file], { encoding: 'utf8' }))
  assert.partialDeepStrictEqual(agent, { ProgramArguments: ['/opt/node', HOSTILE], RunAtLoad: true })
  macOS.launchAtLogin(null)
  assert.ok(!macOS.launchesAtLogin())
})
