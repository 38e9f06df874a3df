/*
 * Checks which reminders an invitation carries once it is prepared, reading the TRIGGER values
 * back in the order written.
 */
import assert from 'node:assert/strict'
import { after, test } from 'node:test'
import { createTestProfile } from '#test/profile.ts'
import { prepareInvitationForCalDAV } from './CalDAVInvitation.ts'

after(createTestProfile().remove)

test('an event rings once at each time, and one of whole days in the morning before', () => {
  const remindersOf = (start: string, ...own: string[]) => {
    const reminders = own.map(time => `BEGIN:VALARM\nACTION:DISPLAY\nTRIGGER:${time}\nEND:VALARM\n`).join('')
    const event = `BEGIN:VEVENT\nUID:a\nDTSTART${start}\n${reminders}END:VEVENT`
    const prepared = prepareInvitationForCalDAV(`BEGIN:VCALENDAR\n${event}\nEND:VCALENDAR`)
    return 'ics' in prepared && prepared.ics.match(/(?<=TRIGGER:).*/g)
  }
  assert.deepEqual(remindersOf(':20260814T140000Z'), ['-PT15M', '-PT1440M'])
  // -P0DT0H15M0S is also 15 minutes before, so the default replaces it; PT15M rings after the
  // start and stays.
  assert.deepEqual(remindersOf(':20260814T140000Z', '-P0DT0H15M0S', '-PT1H', 'PT15M'), [
    '-PT1H',
    'PT15M',
    '-PT15M',
    '-PT1440M',
  ])
  // 15 and 1440 minutes both become 1 * 1440 - 540 = 900, which the set holds once.
  assert.deepEqual(remindersOf(';VALUE=DATE:20260814'), ['-PT900M'])
})
