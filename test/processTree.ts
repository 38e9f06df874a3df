import { readdirSync, readFileSync } from 'node:fs'

/** A file of `/proc`; empty once the process has ended. */
export function readOfProcess(pid: number, file: string): string {
  try {
    return readFileSync(`/proc/${pid}/${file}`, 'utf8')
  } catch {
    return ''
  }
}

/** The process and all that it has started, without the test's tap. */
export function familyOf(pid: number): number[] {
  const children = readdirSync('/proc')
    .filter(name => /^\d+$/.test(name) && readOfProcess(Number(name), 'status').includes(`\nPPid:\t${pid}\n`))
    .flatMap(child => familyOf(Number(child)))
  return readOfProcess(pid, 'cmdline').includes('browserTap') ? children : [pid, ...children]
}
