import { relative, resolve } from 'node:path'
import type { EventData } from 'node:test'
import { run } from 'node:test'
import { inspect } from 'node:util'

/** A test that hangs is named instead of holding up the run. */
const TEST_TIMEOUT_MS = 400_000
const MAX_OUTPUT_LINES = 40
const execArgv = [
  ...['./silenceWatch.ts', './quickImports.ts'].flatMap(name => ['--import', import.meta.resolve(name)]),
  // One thread that helps V8, in place of four: many files run at once.
  '--v8-pool-size=1',
]

interface Failure {
  file: string
  line: number | undefined
  name: string
  reason: string
}

/**
 * Runs each file in a process of its own, and as many at a time as there are lanes. A lane takes its next file out of
 * the first of its queues that still has one. What failed stands together at the end. Returns which files failed.
 *
 * With pairs of cores, each lane stays on one of them: dozens of processes that move between all cores take a tenth
 * more time.
 */
export async function runTestFiles(lanes: string[][][], pairs: string[] = []): Promise<string[]> {
  const failures: Failure[] = []
  const output = new Map<string, string[]>()
  const counts = { passed: 0, failed: 0, skipped: 0 }

  const keepOutput = ({ file, message }: EventData.TestStdout) => {
    // The runner names a file as it was given here, and by its full path in a failure.
    if (file) output.set(resolve(file), [...(output.get(resolve(file)) ?? []), message])
  }
  const runFile = async (file: string, cores?: string) => {
    const stay = cores ? ['--import', `${import.meta.resolve('./stayOnCores.ts')}?${cores}`] : []
    const stream = run({ files: [file], timeout: TEST_TIMEOUT_MS, execArgv: [...execArgv, ...stay] })
    stream.on('test:stdout', keepOutput)
    stream.on('test:stderr', keepOutput)
    stream.on('test:complete', ({ name, details }) => {
      if (relative('.', name) !== file) return
      const seconds = (details.duration_ms / 1000).toFixed(1)
      console.log(`${details.passed ? '✔' : '✖'} ${file} (${seconds} s)`)
    })
    stream.on('test:pass', ({ skip, details }) => {
      if (details.type !== 'suite') counts[skip === undefined ? 'passed' : 'skipped']++
    })
    stream.on('test:fail', ({ name, file = '', line, details }) => {
      const error = details.error as Error & { failureType?: string }
      // A suite, or a test with steps, fails with what failed inside.
      if (error.failureType === 'subtestsFailed') return
      counts.failed++
      failures.push({ file, line, name, reason: describe(error) })
    })
    for await (const _ of stream);
  }
  const runLane = async (queues: string[][], lane: number) => {
    for (;;) {
      const file = queues.find(queue => queue.length > 0)?.shift()
      if (!file) return
      await runFile(file, pairs[lane % pairs.length])
    }
  }
  await Promise.all(lanes.map(runLane))

  for (const [file, ofFile] of Map.groupBy(failures, failure => failure.file)) {
    const path = relative('.', file)
    console.log(`\n──── ${path}`)
    for (const { name, line, reason } of ofFile) {
      console.log(
        `✖ ${resolve(name) === file ? 'The file did not run to its end' : name} (${path}:${line})\n${indent(reason)}`,
      )
    }
    const printed = (output.get(file) ?? []).join('').trimEnd().split('\n').slice(-MAX_OUTPUT_LINES)
    if (printed.join('')) console.log(`It printed:\n${indent(printed.join('\n'))}`)
    console.log(`To run it alone: script/test ${path}`)
  }
  console.log(`\n${counts.passed} passed, ${counts.failed} failed, ${counts.skipped} skipped`)
  if (counts.passed + counts.failed === 0) throw new Error('No test was found')
  return [...new Set(failures.map(({ file }) => relative('.', file)))]
}

function describe(
  error: Error & { cause?: unknown; exitCode?: number | null; signal?: string | null },
): string {
  const { cause, exitCode, signal } = error
  if (signal || exitCode) return `Its process ended with ${signal ?? `the code ${exitCode}`}`
  if (cause instanceof Error) return cause.stack ?? cause.message
  return typeof cause === 'object' && cause ? inspect(cause) : String(cause ?? error.message)
}

function indent(text: string): string {
  return text.replace(/^/gm, '    ')
}
