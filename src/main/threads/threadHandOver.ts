// Deleting a thread deletes its history, so a thread that its mails have left hands that on first.

/** Moves each event of `@threadId` into the thread that its mail is in now. */
export const EVENTS_FOLLOW_THEIR_MAILS = `
  UPDATE thread_events SET thread_id = m.thread_id
  FROM mails AS m JOIN threads ON threads.thread_id = m.thread_id
  WHERE thread_events.thread_id = @threadId AND m.pid = thread_events.mail_pid AND m.thread_id <> @threadId`

/** The thread that most mails went to, which gets the remaining events; the first one met wins a tie. */
export function mostFrequent(threadIds: readonly string[]): string | undefined {
  let most: string[] = []
  for (const votes of Map.groupBy(threadIds, id => id).values()) if (votes.length > most.length) most = votes
  return most[0]
}
