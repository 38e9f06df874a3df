/*
 * Checks which own address answers an invitation, one case for each rule and for the awkward forms
 * of an address.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { resolveCalendarRsvpIdentity } from './CalendarRsvpIdentity.ts'

test('the address that was invited answers', () => {
  // "ME@x" repeats the first address on purpose: it must not turn a single match into several.
  const own = ['me@x', 'first@x', 'second@x', 'ME@x', 'jo.do@gmail.com'].map(attendeeEmail => ({
    attendeeEmail,
    fromName: '',
  }))
  // Each row holds the invited addresses, the mail's recipient, the expected attendee and rule,
  // and the sender where it differs from the attendee. The third row shows that the account's
  // order counts, not the invitation's.
  const cases = [
    [['me@x', 'second@x'], 'second@x', 'second@x', 'recipient-attendee'],
    [['ME@X', 'bob@y'], 'list@y', 'me@x', 'single-attendee'],
    [['second@x', 'first@x'], 'list@y', 'first@x', 'multiple-attendees'],
    [['bob@y', 'first+team@x'], 'first+team@x', 'first+team@x', 'single-attendee', 'first@x'],
    [['jodo@googlemail.com'], 'list@y', 'jodo@googlemail.com', 'single-attendee', 'jo.do@gmail.com'],
    [['bob@y'], 'first@x', 'first@x', 'recipient-fallback'],
    [['bob@y'], 'list@y', 'me@x', 'primary-fallback'],
  ] as const
  for (const [invited, address, attendeeEmail, matchSource, fromEmail = attendeeEmail] of cases) {
    const attendees = invited.map(email => ({ email, raw: '' }))
    const mail = { mail_to: JSON.stringify([{ address }]), mail_cc: null }
    assert.partialDeepStrictEqual(resolveCalendarRsvpIdentity(own, attendees, mail), {
      attendeeEmail,
      matchSource,
      fromEmail,
    })
  }
})
