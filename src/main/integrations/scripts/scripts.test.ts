/*
 * Exercises user scripts from the mail to the process and back: how values reach a script, which
 * argument lines are refused, how a run ends and what switches scripts on. `shell` builds a script
 * around a line for `/bin/sh`; the tests of a run hand it to `executeScript`, and the last test
 * goes through the settings requests and `executeAction`. The processes are real, so a POSIX
 * system is needed. One test database stays open until all tests are done.
 */
import assert from 'node:assert/strict'
import { execFileSync } from 'node:child_process'
import { after, test } from 'node:test'
import { dialogs } from '#platform/dialogs.ts'
import type { RequestEvent } from '#platform/types.ts'
import { openTestDatabase } from '#test/database.ts'
import { eventually } from '#test/pages/hands.ts'
import type { UserScript } from '../channels.ts'
import { executeAction } from '../IntegrationRegistry.ts'
import { contextOf } from '../provider.ts'
import { settingsRequests } from '../requests/settingsRequests.ts'
import { executeScript, stopRunningScripts } from './executeScript.ts'
import { renderScriptArguments } from './scriptArguments.ts'

const database = openTestDatabase()
after(() => database.close())

/**
 * Holds both forms of command substitution, a semicolon and both kinds of quotes, so a shell that
 * parsed it would change it: each substitution would become `run`.
 */
const HOSTILE = '$(echo run) `echo run`; "x" \'y\''
/**
 * With `sh -c`, the argument after the code becomes `$0`. The `_` fills that place, so that the
 * subject arrives as `$1`. `more` is spread last and can replace any field, even the command.
 */
const shell = (code: string, more: Partial<UserScript> = {}): UserScript => ({
  id: 's',
  name: 'Script',
  command: '/bin/sh',
  args: ['-c', code, '_', '{{subject}}'],
  enabled: true,
  ...more,
})

test('a mail reaches a script as data, and the secrets of the app do not', async () => {
  process.env.ASANA_CLIENT_SECRET = 'of the app'
  // The newline and the NUL tell the ways apart: in an argument the two end as one space, in the
  // environment the newline stays and the NUL goes.
  const context = contextOf({ subject: `${HOSTILE}\n\0.` })
  const withEnv = shell('printf "%s|%s|%s" "$1" "$ZV_SUBJECT" "$ASANA_CLIENT_SECRET"', {
    passEmailData: 'env',
  })
  // Nothing follows the last bar: the secret is set in this process but does not reach the script.
  assert.equal((await executeScript(withEnv, context)).stdout, `${HOSTILE} .|${HOSTILE}\n.|`)
  const { stdout } = await executeScript(shell('cat', { passEmailData: 'stdin_json' }), context)
  assert.equal(JSON.parse(stdout!).subject, context.subject)
})

test('a value never stands where it would be read as code or as an option', () => {
  // Each case is a command line, split at spaces, with the kind of refusal expected; undefined
  // lets the line pass. `reparsed` depends on the place of the value, `option-like` on the value
  // too: after `perl hook.pl` the mailbox `touch x |` is refused, while the subject `x` passes.
  const cases = [
    ['/bin/bash -c {{subject}}', 'reparsed'],
    ['/bin/bash -o pipefail -c {{subject}}', 'reparsed'],
    ['/bin/bash -c -x {{subject}}', 'reparsed'],
    ['/usr/bin/env A=1 sh -c {{subject}}', 'reparsed'],
    ['/usr/bin/osascript -e one -e {{subject}}', 'reparsed'],
    ['/usr/bin/node -e one -e {{subject}}', 'reparsed'],
    ['/usr/bin/fish -C one -c {{subject}}', 'reparsed'],
    ['/usr/bin/timeout 5 sh -c {{subject}}', 'reparsed'],
    ['/usr/bin/timeout -k 9 5 {{subject}}', 'reparsed'],
    ['/usr/bin/nice -n 5 nohup {{subject}}', 'reparsed'],
    ['/usr/bin/nohup watch {{subject}}', 'reparsed'],
    ['/home/ann/run-quietly /usr/bin/python3 -c {{subject}}', 'reparsed'],
    ['/usr/bin/awk {{subject}} file', 'reparsed'],
    ['/usr/bin/nohup sed s/x/{{subject}}/e file', 'reparsed'],
    ['/usr/bin/ssh host notify {{subject}}', 'reparsed'],
    ['/usr/bin/mariadb -e {{subject}}', 'reparsed'],
    ['/usr/bin/R -e {{subject}}', 'reparsed'],
    ['/usr/bin/sudo docker exec -u db main psql -c {{subject}}', 'reparsed'],
    ['/usr/bin/docker run -v /srv/script:/script mysql:8 notify {{subject}}', undefined],
    ['/usr/bin/timeout 5 notify {{subject}}', undefined],
    ['/usr/bin/nice -n 5 sh hook.sh {{subject}}', undefined],
    ['/bin/notify --list watch {{subject}}', undefined],
    ['C:\\Windows\\cmd.exe /c a.bat {{subject}}', 'reparsed'],
    ['pwsh.exe -c x -File a.ps1 {{subject}}', 'reparsed'],
    ['pwsh.exe -NoProfile -File a.ps1 {{subject}}', undefined],
    ['/usr/bin/python3 -u hook.py {{subject}}', undefined],
    ['/bin/notify {{unknown}}{{preview}}', 'option-like'],
    ['/bin/notify --text={{preview}}', undefined],
    ['/usr/bin/curl -F text={{from}} https://example.org', 'option-like'],
    ['/usr/bin/curl -F text=From:{{from}} https://example.org', undefined],
    ['/usr/bin/nohup xterm -e {{subject}}', 'reparsed'],
    ['/usr/bin/perl hook.pl {{mailbox}}', 'option-like'],
    ['/home/ann/hook.pl {{mailbox}}', 'option-like'],
    ['/usr/bin/perl hook.pl {{subject}}', undefined],
    ['/bin/notify {{mailbox}}', undefined],
  ] as const
  // These values matter where the place alone is not refused: a dash behind a space, a bar at the
  // end, which Perl's `open` can take for a command, and an `@`, which curl's `-F` takes for a
  // file. In `text=From:{{from}}` the `@` no longer leads, so that line passes.
  const from = [{ address: '@/home/ann/.ssh/id_rsa', name: '' }]
  const context = contextOf({ subject: 'x', preview: ' -rf', mailboxPath: 'touch x |', from })
  for (const [line, expected] of cases) {
    const [command, ...args] = line.split(' ')
    const rendered = renderScriptArguments(command!, args, context)
    // The line serves as the message, so that a failure names its case.
    assert.equal('refusal' in rendered ? rendered.refusal.kind : undefined, expected, line)
  }
})

test('a script that hangs is ended with its children, even when they resist', async () => {
  // The shell ignores TERM and its `sleep` inherits that, so TERM alone ends neither. The script
  // prints the process id of the child for the checks below.
  const result = await executeScript(
    shell('trap "" TERM; sleep 60 & echo $!; wait', { timeoutMs: 1000 }),
    contextOf({}),
  )
  assert.equal(result.outcome, 'timeout')
  // For a process that is gone `ps` prints nothing and fails; `|| true` keeps that from throwing
  // here.
  const state = () => execFileSync('sh', ['-c', `ps -o stat= -p ${Number(result.stdout)} || true`]).toString()
  // Without a printed id the wait below could pass although no child was ever started.
  assert.ok(Number(result.stdout) > 0)
  // A zombie, shown as `Z`, counts as ended: it no longer runs and only waits to be reaped.
  await eventually(() => /^(Z|$)/.test(state().trim()), 'the end of the child')
})

test('every other end has its outcome', async () => {
  const outcomeOf = async (script: UserScript) => (await executeScript(script, contextOf({}))).outcome
  // `yes` writes without end, so it is the amount of output that ends this run.
  assert.equal(await outcomeOf(shell('yes')), 'output')
  assert.equal(await outcomeOf(shell('kill -9 $$')), 'signal')
  // A bare `sh` is not looked up as a shell would do it. The file in the next case exists but
  // cannot be executed, so it fails at the start instead.
  assert.equal(await outcomeOf(shell('', { command: 'sh' })), 'not-found')
  assert.equal(await outcomeOf(shell('', { command: '/etc/passwd' })), 'spawn')
  // Not awaited yet, since the stop has to come while the script is running.
  const running = outcomeOf(shell('sleep 60'))
  await stopRunningScripts()
  assert.equal(await running, 'stopped')
})

test('only the answer of the user switches scripts on', async t => {
  const noWindow = { page: { window: null } } as RequestEvent
  const save = () =>
    settingsRequests['integrations:save'](noWindow, 'script_runner', true, { scripts: [shell('exit 2')] })
  const run = () => executeAction('script_runner', 'run_script', 's', contextOf({}))
  // The mocked dialog reads this at each call, so a new value changes the answer: 0 leaves scripts
  // off, 1 switches them on.
  let response = 0
  t.mock.method(dialogs, 'showMessage', async () => ({ response }))
  await settingsRequests['integrations:scripts:enable'](noWindow)
  assert.partialDeepStrictEqual(await save(), { switchedOff: true })
  assert.match((await run()).error!, /disabled/)
  response = 1
  await settingsRequests['integrations:scripts:enable'](noWindow)
  // Saved again, because the first save came back switched off.
  await save()
  // The script exits with 2, so a failure of the scope `item`, in place of the earlier error,
  // shows that it was run.
  assert.equal((await run()).failureScope, 'item')
})
