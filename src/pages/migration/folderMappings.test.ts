import assert from 'node:assert/strict'
import { test } from 'node:test'
import { proposeMappings } from './folderMappings.ts'

const ROLES: Record<string, string> = { Sent: '\\Sent', Gesendet: '\\Sent', Archive: '\\Archive' }

/** The last level tells the role of a folder. */
function listed(prefix: string, delimiter: string, ...paths: string[]) {
  const folders = ['INBOX', ...paths].map(path => ({
    path,
    delimiter,
    specialUse: ROLES[path.split(delimiter).at(-1)!] ?? '',
    messageCount: 1,
  }))
  return { folders, prefix }
}

test('each folder is proposed the same place in the tree of the other server', () => {
  const below = listed('INBOX.', '.', 'INBOX.Sent', 'INBOX.Sent.2020', 'INBOX.Work', 'INBOX.Work.v1/2')
  const flat = listed('', '/', 'Gesendet', 'Gesendet/2020', 'Work', 'Work/v1.2', 'INBOX/Club')
  const placesOf = (...sides: Parameters<typeof proposeMappings>) =>
    proposeMappings(...sides)
      .map(({ destinationPath }) => destinationPath)
      .join(' ')
  assert.equal(placesOf(below, flat), 'INBOX Gesendet Gesendet/2020 Work Work/v1-2')
  assert.equal(
    placesOf(flat, below),
    'INBOX INBOX.Sent INBOX.Sent.2020 INBOX.Work INBOX.Work.v1-2 INBOX.Club',
  )
  const empty = listed('INBOX.', '.')
  assert.equal(placesOf(below, empty), placesOf(below, below), 'as the next run will find them')
})
