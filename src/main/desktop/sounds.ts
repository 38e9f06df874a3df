import { type ChildProcess, spawn } from 'node:child_process'
import { setImmediate as nextTurn } from 'node:timers/promises'
import { guarded } from '#main/foundation/failures.ts'
import { readSetting } from '#main/foundation/settings.ts'
import type { Handlers } from '#main/runtime/requests.ts'
import { powerShellProgram } from '#platform/systems/windowsProgram.ts'
import type { SoundKind } from './channels.ts'
import { soundSettings } from './settings.ts'

/** Sounds that the systems bring along: the name, which is also that of the file on macOS, and the files of Windows and Linux. */
const ALL_SOUNDS = (
  [
    ['Glass', 'Windows Message Nudge', 'message-sent-instant'],
    ['Blow', 'Windows Notify Email', 'complete'],
    ['Pop', 'Windows Navigation Start', 'button-pressed'],
    ['Purr', 'Windows Balloon', 'service-login'],
    ['Submarine', 'Windows Information Bar', 'message'],
    ['Hero', 'notify', 'message-new-instant'],
    ['Ping', 'Windows Notify System Generic', 'bell'],
    ['Tink', 'Windows Print complete', 'dialog-information'],
    ['Morse', 'Windows Ding', 'phone-incoming-call'],
    ['Sosumi', 'chimes', 'alarm-clock-elapsed'],
    ['Funk', 'Windows Recycle', 'trash-empty'],
    ['Basso', 'Windows Critical Stop', 'dialog-warning'],
    ['Bottle', 'Windows Exclamation', 'window-attention'],
    ['Frog', 'Windows Error', 'suspend-error'],
  ] as const
).map(([name, windows, linux]) => ({
  id: name.toLowerCase(),
  name,
  paths: {
    darwin: `/System/Library/Sounds/${name}.aiff`,
    win32: `C:\\Windows\\Media\\${windows}.wav`,
    linux: `/usr/share/sounds/freedesktop/stereo/${linux}.oga`,
  },
}))

let player: ChildProcess | null = null

const SAMPLE_RATE = 22_050
const CHIME_SECONDS = 0.5

export const playNewMailSound = (): void => void play('newMail')
export const playSendSound = (): void => void play('send')

/** For a rule that asks for it; no setting switches it off. */
export function playAlertSound(): void {
  const at = ALL_SOUNDS.findIndex(sound => sound.id === 'ping')
  void guarded('[sound] sound playback failed:', () => playFile(ALL_SOUNDS[at]!.paths, at))
}

export const soundRequests = {
  'sound:get-options': () => {
    const { newMail, send, delete: deletion } = soundSettings
    const defaults = {
      newMail: newMail.soundId.byDefault,
      send: send.soundId.byDefault,
      delete: deletion.soundId.byDefault,
    }
    return { newMail: ALL_SOUNDS, send: ALL_SOUNDS, delete: ALL_SOUNDS, defaults }
  },
  'sound:preview': (_event, kind) => {
    if (Object.hasOwn(soundSettings, kind)) void play(kind)
    return { success: true as const }
  },
} satisfies Handlers

/** To be called while the app is still small: later, starting the player takes several times as long. */
export function preparePlayer(): void {
  const isHeard = Object.values(soundSettings).some(({ isOn }) => readSetting(isOn))
  if (process.platform === 'linux' && isHeard) player ??= startPlayer()
}

function play(kind: SoundKind): Promise<void> {
  return guarded('[sound] sound playback failed:', async () => {
    const { isOn, soundId } = soundSettings[kind]
    const id = readSetting(soundId) || soundId.byDefault
    const at = ALL_SOUNDS.findIndex(sound => sound.id === id)
    const paths = ALL_SOUNDS[at]?.paths
    if (!paths || !readSetting(isOn)) return
    if (!(await playFile(paths, at))) console.debug(`[sound] no player could play "${id}"`)
  })
}

async function playFile(paths: (typeof ALL_SOUNDS)[number]['paths'], place: number): Promise<boolean> {
  if (process.platform === 'darwin') return run('/usr/bin/afplay', [paths.darwin])
  if (process.platform === 'win32')
    return run(powerShellProgram(), ['-c', `(New-Object Media.SoundPlayer "${paths.win32}").PlaySync();`])
  // Its first time takes a moment, for which whatever made the sound must not wait.
  await nextTurn()
  player ??= startPlayer()
  player.stdin!.write(`${paths.linux}\n${chime(place).toString('base64')}\n`)
  return true
}

/**
 * Plays whatever file it is told, and the chime when it can't. Linux copies the tables of a large process to start a
 * program, which holds every window; a shell starts its own at once. It ends with the app.
 */
function startPlayer(): ChildProcess {
  // aplay cannot decode the file, and would play its bytes as loud noise.
  const script = `while read -r file && read -r chime; do
    { paplay "$file" || echo "$chime" | base64 -d | aplay -q -t raw -f S16_LE -r ${SAMPLE_RATE}; } &
  done`
  const shell = spawn('/bin/sh', ['-c', script], { stdio: ['pipe', 'ignore', 'ignore'] })
  for (const end of ['error', 'exit']) shell.once(end, () => (player = null))
  shell.stdin.on('error', () => {})
  shell.unref()
  return shell
}

/** A fading tone, a semitone higher for each place in the list. */
function chime(place: number): Buffer {
  const pitch = 523 * 2 ** (place / 12)
  const samples = new Int16Array(SAMPLE_RATE * CHIME_SECONDS)
  for (let at = 0; at < samples.length; at++) {
    const time = at / SAMPLE_RATE
    const loudness = 8_000 * Math.min(1, time * 200) * Math.exp(-10 * time)
    samples[at] = loudness * Math.sin(2 * Math.PI * pitch * time)
  }
  return Buffer.from(samples.buffer)
}

function run(program: string, args: string[]): Promise<boolean> {
  return new Promise(resolve => {
    const player = spawn(program, args, { stdio: 'ignore', windowsHide: true })
    player.once('error', () => resolve(false))
    player.once('exit', code => resolve(code === 0))
    player.unref()
  })
}
