import { computed, ref, shallowRef, watch } from 'vue'
import { KnownMessages } from '#main/foundation/mails/groupKeys.ts'
import type { ConversationMail } from '#main/threads/shared/ConversationMail.ts'
import { leavingPids } from '#pages/mailCommands/leavingMails.ts'
import type { Conversation } from './conversation.ts'

/** The conversation that the window shows. */
export const shownConversation = shallowRef<Conversation | null>(null)

const chosenPid = ref<number | null>(null)

const messagesOf = (conversation: Conversation | null): ConversationMail[] =>
  conversation?.entries.flatMap(({ mail }) => mail ?? []) ?? []

/**
 * When the chosen message leaves, its neighbour takes its place: the next command must not take all the others. Nor is it
 * meant for the user's own answer, while there are others in the folder.
 */
function chosenOrNeighbour(
  messages: readonly ConversationMail[],
  isThere: (mail: ConversationMail) => boolean,
): ConversationMail | undefined {
  const at = messages.findIndex(({ pid }) => pid === chosenPid.value)
  if (at < 0) return undefined
  const nearest = (isMeant: (mail: ConversationMail) => boolean) =>
    messages.slice(at).find(isMeant) ?? messages.slice(0, at).findLast(isMeant)
  const folder = messages[at]!.mailbox_id
  return nearest(mail => isThere(mail) && mail.mailbox_id === folder) ?? nearest(isThere)
}

/** The message of the conversation that the user clicked, opened or went into last. Commands act on it alone. */
export const chosenMessage = computed(() =>
  chosenOrNeighbour(messagesOf(shownConversation.value), ({ pid }) => !leavingPids.value.has(pid)),
)

/** What an answer quotes. */
export const messageToAnswer = computed(() => chosenMessage.value ?? shownConversation.value?.toAnswer)

/** With its other copies in the folder, as when it came directly and by a list: they show as one message. */
export const chosenMails = computed(() => {
  const message = chosenMessage.value
  if (!message) return []
  const known = new KnownMessages([message])
  const isCopy = (mail: ConversationMail) =>
    mail.mailbox_id === message.mailbox_id && mail !== message && known.hasCopyOf(mail)
  return [message, ...(shownConversation.value?.copies.filter(isCopy) ?? [])]
})

watch(chosenMessage, mail => mail && chooseMessage(mail.pid), { flush: 'sync' })
watch(
  shownConversation,
  (now, before) => {
    const pids = new Set(messagesOf(now).map(({ pid }) => pid))
    if (chosenPid.value === null || pids.has(chosenPid.value)) return
    chooseMessage(chosenOrNeighbour(messagesOf(before), ({ pid }) => pids.has(pid))?.pid ?? null)
  },
  { flush: 'sync' },
)

/** Null lets commands act on the whole conversation again. */
export function chooseMessage(pid: number | null): void {
  chosenPid.value = pid
}
