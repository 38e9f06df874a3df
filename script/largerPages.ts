import { readFileSync, writeFileSync } from 'node:fs'

const SETTINGS = ['16kB', '32kB', '64kB', '128kB'].flatMap(size =>
  ['enabled', 'shmem_enabled'].map(use => `/sys/kernel/mm/transparent_hugepage/hugepages-${size}/${use}`),
)

/**
 * Has Linux hand out memory in larger pieces until this process ends, which spares a whole run in a virtual machine
 * a twentieth of its time. Only root may set that, as in CI; for others nothing changes.
 */
export function takeLargerPages(): void {
  const changed = SETTINGS.flatMap(setting => {
    try {
      const [, former = ''] = /\[(\w+)\]/.exec(readFileSync(setting, 'utf8')) ?? []
      if (former === 'always') return []
      writeFileSync(setting, 'always')
      return [{ setting, former }]
    } catch {
      return []
    }
  })
  if (changed.length === 0) return
  process.once('exit', () => {
    for (const { setting, former } of changed) writeFileSync(setting, former)
  })
  // Without a listener, a signal ends the process with no "exit".
  for (const signal of ['SIGINT', 'SIGTERM'] as const) process.once(signal, () => process.exit(1))
}
