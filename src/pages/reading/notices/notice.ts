import type { IconNode } from 'lucide'
import type { Ref } from 'vue'
import type { Mail } from '#main/foundation/records/Mail.ts'
import type { MessageBody } from '../useMessageBody.ts'

interface OpenMessage {
  mail: Readonly<Ref<Mail>>
  body: MessageBody
}

export interface NoticeAction {
  label: string
  run(): unknown
}

/** Something to know about a message. It stands in the trust line, and as a banner when the user clicks it there. */
export interface Notice {
  icon: IconNode
  tone?: 'success' | 'warning' | 'danger'
  /** Its two or three words in the trust line. */
  label: string
  text: string
  details?: string[]
  actions?: NoticeAction[]
  /** Never takes the banner by itself. */
  isQuiet?: boolean
}

/** Called once while a message opens, so it may use queries and settings; what it returns is read reactively. */
export type NoticeSource = (message: OpenMessage) => () => Notice | null
