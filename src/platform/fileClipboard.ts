import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { pathToFileURL } from 'node:url'
import { powerShellProgram } from './systems/windowsProgram.ts'

const TOOL_TIMEOUT_MS = 5_000

/** A browser cannot put a file on the clipboard, so a tool of the system does. The path is never part of a script. */
export async function copyFileItem(path: string): Promise<void> {
  const { command, args, input = '' } = toolFor(path)
  const tool = spawn(command, args, {
    stdio: ['pipe', 'ignore', 'ignore'],
    env: { ...process.env, COPIED_FILE: path },
    timeout: TOOL_TIMEOUT_MS,
    windowsHide: true,
  })
  // A tool that ends early says so by its exit code.
  tool.stdin.on('error', () => {}).end(input)
  const [code] = await once(tool, 'exit')
  if (code !== 0) throw new Error(`${command} failed with code ${code}`)
}

function toolFor(path: string): { command: string; args: string[]; input?: string } {
  if (process.platform === 'darwin') {
    const script = ['on run argv', 'set the clipboard to POSIX file (item 1 of argv)', 'end run']
    return { command: '/usr/bin/osascript', args: [...script.flatMap(line => ['-e', line]), path] }
  }
  if (process.platform === 'win32') {
    const script = 'Set-Clipboard -LiteralPath $env:COPIED_FILE'
    return { command: powerShellProgram(), args: ['-NoProfile', '-NonInteractive', '-Command', script] }
  }
  const input = `${pathToFileURL(path).href}\n`
  return process.env.WAYLAND_DISPLAY
    ? { command: 'wl-copy', args: ['--type', 'text/uri-list'], input }
    : { command: 'xclip', args: ['-selection', 'clipboard', '-target', 'text/uri-list'], input }
}
