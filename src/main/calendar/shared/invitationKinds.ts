/** The methods under which a text describes an event to put into a calendar. */
export const CALENDAR_EVENT_METHODS: readonly string[] = ['', 'PUBLISH', 'REQUEST', 'ADD']

/**
 * The type and the check below both derive from this list, so a new answer is added here alone.
 */
export const INVITATION_RESPONSES = ['ACCEPTED', 'TENTATIVE', 'DECLINED'] as const
export type InvitationResponse = (typeof INVITATION_RESPONSES)[number]

/**
 * Compares exactly: "accepted" in lower case is refused.
 */
export function isInvitationResponse(value: unknown): value is InvitationResponse {
  return INVITATION_RESPONSES.includes(value as InvitationResponse)
}

/** Only an invitation can be answered. */
export function calendarCardKind(event: {
  method?: string
  status?: string
}): 'invitation' | 'cancelled' | 'reply' | 'none' {
  // A missing method becomes the empty string, which the list above accepts as an event.
  const method = event.method?.trim().toUpperCase() ?? ''
  if (method === 'REPLY') return 'reply'
  if (method === 'CANCEL') return 'cancelled'
  if (!CALENDAR_EVENT_METHODS.includes(method)) return 'none'
  return event.status?.trim().toUpperCase() === 'CANCELLED' ? 'cancelled' : 'invitation'
}

/**
 * Either sign is enough. The type is matched only at its start, so "text/calendar; charset=utf-8"
 * counts too.
 */
export function isCalendarAttachment(file: { mimeType?: string | null; filename?: string | null }): boolean {
  return (
    /^(text\/calendar|application\/ics)/i.test(file.mimeType ?? '') ||
    /\.ics$/i.test(file.filename?.trim() ?? '')
  )
}
