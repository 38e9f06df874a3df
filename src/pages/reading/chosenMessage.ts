import { computed, shallowRef, watch } from 'vue'
import { KnownMessages } from '#main/foundation/mails/groupKeys.ts'
import type { ConversationMail } from '#main/threads/shared/ConversationMail.ts'
import { leavingPids, returningPids } from '#pages/mailCommands/leavingMails.ts'
import type { Conversation } from './conversation.ts'

// A command means what the user saw and chose. What went by itself leaves nothing chosen, and what came by itself is not
// meant until it was read.

/** The conversation that the window shows. */
export const shownConversation = shallowRef<Conversation | null>(null)

/** The message that the user clicked, opened or went into last. It may be gone by now. */
const choice = shallowRef<ConversationMail | null>(null)
/** Those whose place a neighbour has taken since. An undo gives it back. */
let sentOff: readonly ConversationMail[] = []
/** The one that an undo has given it back to, until the conversation is read again. */
const broughtBack = shallowRef<ConversationMail | null>(null)

/** What an answer is for while no message is chosen: the mail that was opened, or a later one that was read here since. */
const readLast = shallowRef<ConversationMail | null>(null)
let answersLatest = false
/** What was there when the conversation was opened, and what was read here since. */
let metPids = new Set<number>()

const messagesOf = (conversation: Conversation | null): ConversationMail[] =>
  conversation?.entries.flatMap(({ mail }) => mail ?? []) ?? []

/** Another device may have filed it, which gave it a new row. */
function findAgain(
  message: ConversationMail | null,
  messages: readonly ConversationMail[],
): ConversationMail | null {
  if (!message) return null
  const known = new KnownMessages([message])
  return (
    messages.find(({ pid }) => pid === message.pid) ?? messages.find(mail => known.hasCopyOf(mail)) ?? null
  )
}

const isComing = (message: ConversationMail): boolean =>
  returningPids.value.has(message.pid) || message === broughtBack.value

/**
 * When the user's own command takes the chosen message away, its neighbour takes its place: the next command must not take
 * all the others. Nor is it meant for the user's own answer, while there are others in the folder.
 */
export const chosenMessage = computed(() => {
  const messages = messagesOf(shownConversation.value)
  const message = findAgain(choice.value, messages)
  const isThere = ({ pid }: ConversationMail) => !leavingPids.value.has(pid) || returningPids.value.has(pid)
  if (!message) return choice.value && isComing(choice.value) ? choice.value : null
  if (isThere(message)) return message
  const at = messages.indexOf(message)
  const nearest = (isMeant: (mail: ConversationMail) => boolean) =>
    messages.slice(at).find(isMeant) ?? messages.slice(0, at).findLast(isMeant)
  return nearest(mail => isThere(mail) && mail.mailbox_id === message.mailbox_id) ?? nearest(isThere) ?? null
})
watch(
  chosenMessage,
  message => {
    if (!message) return
    if (choice.value && choice.value.pid !== message.pid) sentOff = [...sentOff, choice.value]
    choice.value = message
  },
  { flush: 'sync' },
)
watch(returningPids, pids => {
  const returning = sentOff.find(({ pid }) => pids.has(pid))
  if (!returning) return
  sentOff = sentOff.filter(mail => mail !== returning)
  broughtBack.value = returning
  choice.value = returning
})
watch(shownConversation, () => {
  if (returningPids.value.size === 0) broughtBack.value = null
})

/** What an answer quotes. */
export const messageToAnswer = computed(() =>
  choice.value ? chosenMessage.value : findAgain(readLast.value, messagesOf(shownConversation.value)),
)

/**
 * Commands act on these alone; null means the whole conversation. With its other copies in the folder, as when it came
 * directly and by a list: they show as one message.
 */
export const chosenMails = computed(() => {
  if (!choice.value) return null
  const message = chosenMessage.value
  if (!message) return []
  const known = new KnownMessages([message])
  const isCopy = (mail: ConversationMail) =>
    mail.mailbox_id === message.mailbox_id && mail !== message && known.hasCopyOf(mail)
  return [message, ...(shownConversation.value?.copies.filter(isCopy) ?? [])]
})

/** Null lets commands act on the whole conversation again, as it is now. */
export function chooseMessage(pid: number | null): void {
  const message = messagesOf(shownConversation.value).find(mail => mail.pid === pid)
  sentOff = []
  if (message || pid === null) choice.value = message ?? null
  if (message) metPids.add(message.pid)
  if (!choice.value && !messageToAnswer.value) readLast.value = shownConversation.value?.opened ?? null
}

// Once it is answered, or as a draft sent or discarded, the conversation is meant again.
new BroadcastChannel('answered').addEventListener('message', ({ data }) => {
  if (data === choice.value?.pid) chooseMessage(null)
})

/** With `answersLatest`, an answer goes to what has come in since, once it was read. */
export function noteOpened(conversation: Conversation, options: { answersLatest: boolean }): void {
  readLast.value = conversation.opened
  answersLatest = options.answersLatest && conversation.isReadAsWhole
  metPids = new Set(conversation.stored.map(({ pid }) => pid))
}

export function noteRead(mails: readonly ConversationMail[]): void {
  const newPids = new Set(mails.map(({ pid }) => pid)).difference(metPids)
  const latest = messagesOf(shownConversation.value).findLast(({ pid }) => newPids.has(pid))
  if (answersLatest && latest && latest.date >= readLast.value!.date) readLast.value = latest
  metPids = metPids.union(newPids)
}

/** False for mail that has come into the open conversation, and that nobody has read yet. */
export const hasMet = ({ pid, isSeen }: { pid: number; isSeen: boolean }): boolean =>
  isSeen || metPids.has(pid)
