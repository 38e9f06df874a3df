import { readFileSync, writeFileSync } from 'node:fs'

const SETTINGS = ['16kB', '32kB', '64kB', '128kB'].flatMap(size =>
  ['enabled', 'shmem_enabled'].map(use => `/sys/kernel/mm/transparent_hugepage/hugepages-${size}/${use}`),
)

/**
 * Has Linux hand out memory in larger pieces until the returned function is called. It lets nobody but root ask for
 * that, who runs the tests where the machine is theirs alone. In a virtual one they take a tenth less time.
 */
export function takeLargerPages(): () => void {
  const former = SETTINGS.flatMap(setting => {
    try {
      const [, value = ''] = /\[(\w+)\]/.exec(readFileSync(setting, 'utf8')) ?? []
      writeFileSync(setting, 'always')
      return [{ setting, value }]
    } catch {
      return []
    }
  })
  return () => {
    for (const { setting, value } of former) writeFileSync(setting, value)
  }
}
