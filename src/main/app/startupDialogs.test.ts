/*
 * Answers the start-up dialogs by script, against a test profile and with the dialog calls mocked,
 * then checks the stored key, the texts shown or the path of the tool. An answer is the index of a
 * button, so it depends on the order in which `startupDialogs.ts` builds its choices.
 */
import assert from 'node:assert/strict'
import { afterEach, mock, test } from 'node:test'
import { dialogs } from '#platform/dialogs.ts'
import { createTestProfile } from '#test/profile.ts'
import { dbLockedDialogPlatform, handleOrphanedDatabase, showStartupErrorDialog } from './startupDialogs.ts'

afterEach(() => mock.restoreAll())

// The first question offers key entry, deletion and quit, in this order. Answer 1 asks for
// deletion, 0 cancels the second question, which brings the first one back, and 2 quits there.
// Hence the three titles.
test('nothing is deleted without a second yes, and closing the question quits', async () => {
  const profile = createTestProfile()
  const answers = [1, 0, 2]
  const titles: string[] = []
  mock.method(dialogs, 'showMessage', async (_parent: null, options: { title: string }) => {
    titles.push(options.title)
    return { response: answers.shift()! }
  })
  profile.settings.set('encryptedDbKey', 'sealed')

  assert.equal(await handleOrphanedDatabase(), false)
  assert.deepEqual(titles, ['Recovery key needed', 'Delete local data', 'Recovery key needed'])
  assert.equal(profile.settings.get('encryptedDbKey'), 'sealed')

  // The earlier answers are used up by now. The first 1 picks deletion, the second confirms it.
  answers.push(1, 1)
  assert.equal(await handleOrphanedDatabase(), true)
  assert.equal(profile.settings.get('encryptedDbKey'), undefined)
  profile.remove()
})

test('a keyring that is locked can be unlocked, and nothing has to be given up', async t => {
  const profile = createTestProfile({ secure: false })
  t.after(() => profile.remove())
  profile.settings.set('encryptedDbKey', 'sealed')
  // Answer 0 means "Try again" here, because that choice is put in front when the keyring is
  // missing.
  const ask = mock.method(dialogs, 'showMessage', async () => ({ response: 0 }))
  assert.equal(await handleOrphanedDatabase(), true)
  const [, { buttons, detail }] = ask.mock.calls[0]!.arguments as unknown as [null, Record<string, string>]
  assert.deepEqual([buttons![0], detail!.includes('keyring')], ['Try again', true])
  assert.equal(profile.settings.get('encryptedDbKey'), 'sealed')
})

/**
 * Maps an error code to the pieces of text that the dialog must contain. The folder is handed in
 * because each test has a profile of its own.
 */
const TOLD = {
  EPERM: (folder: string) => ['who owns the folder', folder],
  // Also when the failed work has given its room back.
  SQLITE_FULL: () => ['no free space left'],
}
for (const [code, told] of Object.entries(TOLD)) {
  test(`a start that ends with ${code} says what is wrong`, t => {
    const profile = createTestProfile()
    t.after(() => profile.remove())
    const box = mock.method(dialogs, 'showErrorBox', () => {})
    const error = Object.assign(new Error('refused'), { code })
    showStartupErrorDialog(error, 'appStartup', 'application startup')
    const text = String(box.mock.calls[0]!.arguments[1])
    for (const part of told(profile.folder)) assert.ok(text.includes(part), text)
  })
}

test('the tool that shows who holds the database', () => {
  // The environment is passed in, so the result does not depend on the machine that runs the test.
  const toolOf = (platform: NodeJS.Platform, env = {}) => dbLockedDialogPlatform(platform, env).toolPath
  assert.equal(toolOf('win32'), 'C:\\Windows\\System32\\Taskmgr.exe')
  assert.equal(toolOf('win32', { SystemRoot: 'D:\\Win' }), 'D:\\Win\\System32\\Taskmgr.exe')
  assert.equal(toolOf('linux'), undefined)
})
