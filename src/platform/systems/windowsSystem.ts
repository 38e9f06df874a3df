/*
 * Carries out what the app asks of Windows through PowerShell scripts and reg.exe. The script
 * texts are wrapped by `powerShell` and then take one of three ways: `runScript` where an answer
 * is awaited, `outputOf` with `START_APART` where the window must outlive the app, and
 * `startScript` for the watcher that keeps reporting. Login start and address schemes are read and
 * written synchronously in the user's registry, which is also their only memory.
 */
import type { Socket } from 'node:net'
import { createInterface } from 'node:readline'
import { registry } from './registry.ts'
import { INPUT_VARIABLE, outputOf, runScript, type Script, startScript } from './scripts.ts'
import type { ScriptedSystem } from './system.ts'
import { powerShellProgram } from './windowsProgram.ts'

/**
 * Names the values and keys in the registry, so after a change the entries under the old name are
 * no longer found or removed.
 */
const NAME = 'Pendravell'
const SOFTWARE = 'HKCU\\Software'
const RUN_KEY = `${SOFTWARE}\\Microsoft\\Windows\\CurrentVersion\\Run`
/** Here the Task Manager notes what it switched off: the first byte is odd. The note outlives the entry. */
const APPROVAL_KEY = `${SOFTWARE}\\Microsoft\\Windows\\CurrentVersion\\Explorer\\StartupApproved\\Run`
const WATCH_AGAIN_MS = 5_000
/**
 * Without `HKCU\`, because RegisteredApplications holds a path relative to the hive; `offer` puts
 * it in front where it writes the key itself.
 */
const CAPABILITIES = `Software\\Clients\\Mail\\${NAME}\\Capabilities`

/** `body` has `$in`, and answers through `Answer`. Left to itself, PowerShell would write a failure as XML. */
function powerShell(body: string, apartment: '-STA' | '-MTA' = '-STA'): Script {
  // `Stop` turns every cmdlet error into one that the `catch` sees, whose message `runScript` then
  // throws. The encoding goes without a byte order mark, which `JSON.parse` would reject.
  // `-InputObject` keeps a list of one a list, where a pipe would unwrap it, and `-Compress` keeps
  // an answer on one line, as `watchSession` needs it.
  const script = `
    $ErrorActionPreference = 'Stop'
    $ProgressPreference = 'SilentlyContinue'
    [Console]::OutputEncoding = New-Object Text.UTF8Encoding $false
    Add-Type -AssemblyName System.Windows.Forms
    $in = ConvertFrom-Json $env:${INPUT_VARIABLE}
    function Answer($value) { [Console]::WriteLine((ConvertTo-Json -InputObject $value -Compress)) }
    try { ${body} } catch { [Console]::Error.WriteLine($_.Exception.GetBaseException().Message); exit 1 }`
  // Encoding spares all quoting but has its price: two bytes a character and base64 turn 3
  // characters into 8. Text added to the wrapper above thus also counts towards the limit at
  // `START_APART`.
  return [
    powerShellProgram(),
    [
      '-NoProfile',
      '-NonInteractive',
      apartment,
      '-EncodedCommand',
      Buffer.from(script, 'utf16le').toString('base64'),
    ],
  ]
}

/**
 * The topmost form is never shown; as the owner it brings the dialog to the front. Cancelling
 * answers an empty list.
 */
const CHOOSE_FILES = `
  if ($in.kind -eq 'folder') {
    $dialog = New-Object Windows.Forms.FolderBrowserDialog -Property @{ Description = $in.title; SelectedPath = $in.folder }
  } else {
    $type = if ($in.kind -eq 'save') { 'SaveFileDialog' } else { 'OpenFileDialog' }
    $dialog = New-Object "Windows.Forms.$type" -Property @{
      Title = $in.title; InitialDirectory = $in.folder; FileName = $in.name; Filter = $in.filter
    }
    if ($in.multiple) { $dialog.Multiselect = $true }
  }
  $front = New-Object Windows.Forms.Form -Property @{ TopMost = $true }
  if ($dialog.ShowDialog($front) -ne 'OK') { Answer @() }
  elseif ($in.kind -eq 'folder') { Answer @($dialog.SelectedPath) }
  else { Answer @($dialog.FileNames) }`

const OPEN = '[void][Diagnostics.Process]::Start($in.target)'

const SHOW_ERROR = `[void][Windows.Forms.MessageBox]::Show($in.content, $in.title, 'OK', 'Error')`

/**
 * A child of this process ends with it, and PowerShell does not run detached; its own children live on. Their command
 * must be shorter than 2,048 characters.
 */
const START_APART = 'Start-Process -WindowStyle Hidden -FilePath $in.program -ArgumentList $in.args'

/**
 * The events of the icon arrive only while `Run` keeps a message loop going; a click, the closing
 * or the 30-second timer ends it. A handler has a scope of its own, hence `$script:clicked`. The
 * added space is there because ShowBalloonTip throws on an empty text.
 */
const NOTIFY = `
  $icon = New-Object Windows.Forms.NotifyIcon -Property @{ Icon = [Drawing.SystemIcons]::Information; Visible = $true }
  $limit = New-Object Windows.Forms.Timer -Property @{ Interval = 30000; Enabled = $true }
  $script:clicked = $false
  $icon.add_BalloonTipClicked({ $script:clicked = $true; [Windows.Forms.Application]::Exit() })
  $icon.add_BalloonTipClosed({ [Windows.Forms.Application]::Exit() })
  $limit.add_Tick({ [Windows.Forms.Application]::Exit() })
  $icon.ShowBalloonTip(10000, $in.title, $in.body + ' ', 'None')
  [Windows.Forms.Application]::Run()
  $icon.Dispose()
  Answer $script:clicked`

const LEAVE_NOTIFICATION = `
  $icon = New-Object Windows.Forms.NotifyIcon -Property @{ Icon = [Drawing.SystemIcons]::Information; Visible = $true }
  $icon.ShowBalloonTip(10000, $in.title, $in.body, 'None')
  Start-Sleep 10
  $icon.Dispose()`

/**
 * Reports at each session event, or after five seconds without one, and ends once the app has
 * exited. An event not removed would be returned by `Wait-Event` again. `ending` holds for one
 * report, while `isLocked` stays until the next switch. The unsigned difference survives the wrap
 * of TickCount: from 2147483000 to -2147483000 it gives 1296 ms, so 1 second.
 */
const WATCH_SESSION = `
  Add-Type -Name Activity -Namespace Session -MemberDefinition '
    [DllImport("user32.dll")] static extern bool GetLastInputInfo([In, Out] int[] info);
    public static uint IdleSeconds() {
      int[] info = { 8, 0 };
      return GetLastInputInfo(info) ? unchecked((uint)(Environment.TickCount - info[1])) / 1000 : 0;
    }'
  foreach ($name in 'SessionSwitch', 'SessionEnding', 'SessionEnded') {
    Register-ObjectEvent ([Microsoft.Win32.SystemEvents]) $name -SourceIdentifier $name
  }
  $app = Get-Process -Id $in.pid
  $isLocked = $false
  while (-not $app.HasExited) {
    $change = Wait-Event -Timeout 5
    $ending = $null
    if ($change) {
      if ($change.SourceIdentifier -eq 'SessionEnding') { $ending = 'asked' }
      if ($change.SourceIdentifier -eq 'SessionEnded') { $ending = 'begun' }
      Remove-Event -EventIdentifier $change.EventIdentifier
      if ($change.SourceEventArgs.Reason -eq 'SessionLock') { $isLocked = $true }
      if ($change.SourceEventArgs.Reason -eq 'SessionUnlock') { $isLocked = $false }
    }
    Answer @{ idleSeconds = [Session.Activity]::IdleSeconds(); isLocked = $isLocked; ending = $ending }
  }`

export const windowsSystem: ScriptedSystem = {
  chooseFiles({ filters, ...choice }) {
    // Mail with eml and emlx becomes `Mail|*.eml;*.emlx`, and a further filter follows after
    // another `|`.
    const filter = filters.map(({ name, extensions }) => `${name}|*.${extensions.join(';*.')}`).join('|')
    return runScript(powerShell(CHOOSE_FILES), { ...choice, filter })
  },
  open: target => runScript(powerShell(OPEN), { target }),
  showError(title, content) {
    const [program, args] = powerShell(SHOW_ERROR)
    // The inner script finds `title` and `content` in the environment variable, which it inherits
    // from the outer one. Start-Process does not wait, so the time limit of `outputOf` covers the
    // start and not the open box.
    outputOf(powerShell(START_APART), { program, args, title, content })
  },
  notify: notification => runScript(powerShell(NOTIFY), notification),
  leaveNotification(notification) {
    const [program, args] = powerShell(LEAVE_NOTIFICATION)
    outputOf(powerShell(START_APART), { program, args, ...notification })
  },

  watchSession(report) {
    // In the other kind of apartment the events of the session would wait for a message loop that nobody runs.
    const watcher = startScript(powerShell(WATCH_SESSION, '-MTA'), { pid: process.pid }, 'pipe')
    // A watcher that never reported is not started again, since it would probably fail the same
    // way every five seconds.
    let hasWorked = false
    // `startScript` releases only the child; its pipe would still keep the app from ending.
    createInterface((watcher.stdout as Socket).unref()).on('line', line => {
      if (!/^\{.*\}$/.test(line)) return
      hasWorked = true
      report(JSON.parse(line))
    })
    // Without it the app would not lock with the screen any more, and the user or another program may have ended it.
    watcher.once('close', () => {
      if (hasWorked) setTimeout(() => windowsSystem.watchSession(report), WATCH_AGAIN_MS).unref()
    })
  },

  // The pattern looks at the second hex digit of the first byte: `03…` matches and means off,
  // `02…` does not. Without a note the entry counts as on.
  launchesAtLogin: () =>
    registry('query', RUN_KEY, '/v', NAME) !== null &&
    !/REG_BINARY +.[13579BDF]/i.test(registry('query', APPROVAL_KEY, '/v', NAME) ?? ''),
  launchAtLogin(command) {
    // The note has to go, or a new entry would stay switched off. Where there is none, the null
    // result is ignored.
    registry('delete', APPROVAL_KEY, '/v', NAME, '/f')
    if (command) setValue(RUN_KEY, NAME, quoted(command))
    else registry('delete', RUN_KEY, '/v', NAME, '/f')
  },

  // The choice itself is the user's alone, in the system's settings.
  schemes: {
    offer(scheme, command) {
      // An address with a quotation mark in it becomes several arguments; behind the dashes none is a switch.
      setValue(
        `${SOFTWARE}\\Classes\\${NAME}.${scheme}\\shell\\open\\command`,
        '',
        quoted([...command, '--', '%1']),
      )
      // For "mailto" the association names the class `Pendravell.mailto` written above, and
      // RegisteredApplications leads Windows to these capabilities.
      setValue(`HKCU\\${CAPABILITIES}`, 'ApplicationName', NAME)
      setValue(`HKCU\\${CAPABILITIES}`, 'ApplicationDescription', NAME)
      setValue(`HKCU\\${CAPABILITIES}\\URLAssociations`, scheme, `${NAME}.${scheme}`)
      setValue(`${SOFTWARE}\\RegisteredApplications`, NAME, CAPABILITIES)
    },
    // Takes away only what belongs to this scheme; the name and the registration stay for the
    // others.
    withdraw(scheme) {
      registry('delete', `HKCU\\${CAPABILITIES}\\URLAssociations`, '/v', scheme, '/f')
      registry('delete', `${SOFTWARE}\\Classes\\${NAME}.${scheme}`, '/f')
    },
    isChosen(scheme) {
      const key = `${SOFTWARE}\\Microsoft\\Windows\\Shell\\Associations\\UrlAssociations\\${scheme}\\UserChoice`
      return registry('query', key, '/v', 'ProgId')?.includes(`${NAME}.${scheme}`) ?? false
    },
  },
}

/**
 * Nothing is escaped, so a word must not contain a quotation mark itself.
 */
const quoted = (words: string[]) => words.map(word => `"${word}"`).join(' ')

/** The empty name is the key's own value. */
function setValue(key: string, name: string, value: string): void {
  // `/f` overwrites without the question that nobody could answer; without a type reg.exe writes
  // REG_SZ.
  if (registry('add', key, ...(name ? ['/v', name] : ['/ve']), '/d', value, '/f') === null)
    throw new Error(`${key} could not be written`)
}
