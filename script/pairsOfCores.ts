import { readFileSync } from 'node:fs'
import { availableParallelism } from 'node:os'

/** The processor's cores that this process may use, such as "0,1" and "2,3"; none where nothing can be kept on them. */
export function pairsOfCores(): string[] {
  if (process.platform !== 'linux') return []
  const [, ranges = ''] = /^Cpus_allowed_list:\s*(\S+)/m.exec(readFileSync('/proc/self/status', 'utf8')) ?? []
  const cores = ranges.split(',').flatMap(range => {
    const [first = 0, last = first] = range.split('-').map(Number)
    return Array.from({ length: last - first + 1 }, (_, n) => first + n)
  })
  // Half a pair would hold up all that runs there. The list may also name more than there are to use.
  if (cores.length % 2 === 1 || cores.length !== availableParallelism()) return []
  return cores.flatMap((core, n) => (n % 2 === 0 ? [`${core},${cores[n + 1]}`] : []))
}
