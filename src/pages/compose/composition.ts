import { computed, reactive, ref, shallowRef } from 'vue'
import type { DraftCryptoChoice, DraftProtection, ResizePreset } from '#main/compose/channels.ts'
import type { AddressEntry } from '#main/foundation/addresses/addressHeaders.ts'
import type { PostSendAction } from '#main/sending/channels.ts'
import type { Editor } from '#pages/editor/RichEditor.vue'

/** The one mail that a compose window holds. Its text lives in the editor. */

export interface StoredFile {
  filePath: string
  filename: string
  size: number
}

export interface AttachedFile extends StoredFile {
  clientId: string
  /** Set while a smaller copy of a picture stands in for it. */
  resized?: { preset: ResizePreset; original: StoredFile }
}

/** What the user can change. */
export interface MailFields {
  /** An identity, such as "acct:3" or "alias:7". */
  from: string
  to: AddressEntry[]
  cc: AddressEntry[]
  bcc: AddressEntry[]
  replyTo: AddressEntry[]
  subject: string
  files: AttachedFile[]
  requestsReceipt: boolean
  crypto: DraftCryptoChoice
}

/** What the mail continues. */
export interface MailOrigin {
  inReplyTo?: string | null
  forwardedOf?: string | null
  originalAccountId?: number | null
  sourcePid?: number
  postSendAction?: PostSendAction | null
  /** It waited in the outbox, on its way to its recipients. */
  wasWaiting?: boolean
  /** Set when its content came encrypted. */
  protection?: DraftProtection | null
}

export const untouchedCrypto = (): DraftCryptoChoice => ({
  pgp: { encrypt: 'auto', sign: 'follow', signingKeyId: null },
  smime: { encrypt: 'auto', sign: false, signingCertId: null },
})

export const mail = reactive<MailFields>({
  from: '',
  to: [],
  cc: [],
  bcc: [],
  replyTo: [],
  subject: '',
  files: [],
  requestsReceipt: false,
  crypto: untouchedCrypto(),
})
export const origin = shallowRef<MailOrigin>({})
/** Something of the mail that it quotes could not be had, and the user was told. */
export const lacksText = ref(false)
export const editor = shallowRef<Editor | null>(null)

/** Only while "writing" may the user change anything, and nothing is saved before. */
export const phase = ref<'opening' | 'failed' | 'writing' | 'sending' | 'done'>('opening')

/**
 * Read out to those who do not see it change: a sender that was taken by itself, and how a save went that the
 * user asked for; of the others nobody wants to hear.
 */
export const told = ref('')

export const recipients = computed(() => [...mail.to, ...mail.cc, ...mail.bcc])
/** As JSON, and worked out by itself: thousands of them take longer than a key may. */
export const peopleJson = computed(() => JSON.stringify([mail.to, mail.cc, mail.bcc, mail.replyTo]))
export const addressesOf = (entries: readonly AddressEntry[]): string[] =>
  entries.map(({ address }) => address)

/** The bridge takes plain records only. */
export const plainCopy = <T>(value: T): T => JSON.parse(JSON.stringify(value))
