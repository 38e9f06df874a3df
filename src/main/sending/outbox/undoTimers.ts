/**
 * By the ids of their outbox rows, the mails that can still be taken back. Each leaves when its timer fires, and no
 * sooner: a clock that is set forward must not cut the time short.
 */
export const undoTimers = new Map<number, NodeJS.Timeout>()
