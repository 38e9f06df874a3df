/** Of the notice that a mail in the outbox was refused. */
export const unsentToastKey = (outboxId: number): string => `unsent:${outboxId}`

/** Of the notice that an account sends nothing until its sign-in works again. */
export const sendingPausedToastKey = (accountId: number): string => `sending-paused:${accountId}`
