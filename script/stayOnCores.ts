import { spawnSync } from 'node:child_process'
import { isMainThread } from 'node:worker_threads'

// Loaded into the process of a test file, with the cores in its address. All that the test starts stays on them, too.

if (isMainThread) spawnSync('taskset', ['-acp', new URL(import.meta.url).search.slice(1), `${process.pid}`])
