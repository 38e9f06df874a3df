import type { MailComposerAttachment, MailComposerOptions } from 'nodemailer/lib/mail-composer'
import { isLong } from '#main/attachments/stores/longFiles.ts'
import { type OutgoingRoots, toMailAttachment } from '#main/attachments/stores/OutgoingFiles.ts'
import { withPictures } from '#main/foundation/mails/picturesApart.ts'
import { htmlToSendPlainText } from '#main/mime/content/htmlToSendText.ts'
import { inThreadIf, MAX_BYTES_HERE } from '#main/mime/parser/messageThreads.ts'
import { extractInlineImages, stripDanglingCidImages } from '#main/mime/text/inlineImages.ts'
import { bytesOfStream } from '#main/runtime/longBytes.ts'
import { signingMailOptions } from './crypto/SignableEntity.ts'

export type Envelope = {
  from: string
  to: string[]
}

/** What a message is made of, as the composer takes it. Files are named by their path, in a store too. */
export interface MessageContent extends Omit<MailComposerOptions, 'attachments'> {
  attachments?: MailComposerAttachment[]
  /** In place of `html` and `text`: the text of the mail as the editor has it, with its pictures as data. */
  written?: {
    html: string
    /** Those that stand apart from it (`picturesApart.ts`). */
    pictures?: string | undefined
    /** The Content-IDs of pictures that are attached by themselves. */
    otherCids?: readonly string[]
  }
}

/** Without it, browsers show tables in another size than the text around them. */
const PAGE_START = '<!doctype html><meta charset="utf-8">'

interface WritingOptions {
  keepBcc: boolean
  willBeSigned: boolean
  /** From `storesForReading`. */
  stores: { roots: OutgoingRoots; key: string | null }
}

/** Puts a message together, with its files. Throws when one can't be read. */
export const writeMessage = inThreadIf(
  isLongMessage,
  'writeMessage',
  async (
    { written, ...content }: MessageContent,
    { keepBcc, willBeSigned, stores }: WritingOptions,
  ): Promise<{ raw: Buffer; envelope: Envelope }> => {
    const files = (content.attachments ?? []).map(file => toMailAttachment(file, stores.roots, stores.key))
    const { pictures = [], ...bodies } = written ? messageBodies(written) : {}
    const options = { ...content, ...bodies, attachments: [...files, ...pictures] }
    const { default: MailComposer } = await import('nodemailer/lib/mail-composer')
    const composer = new MailComposer({
      ...(willBeSigned ? await signingMailOptions(options) : options),
      newline: 'windows',
    })
    const root = composer.compile()
    root.keepBcc = keepBcc
    const { from, to } = root.getEnvelope()
    return { raw: await bytesOfStream(root.createReadStream()), envelope: { from: from || '', to } }
  },
)

function isLongMessage({ written, attachments = [] }: MessageContent): boolean {
  const inMemory = attachments.reduce(
    (sum, { content }) =>
      sum + (typeof content === 'string' || content instanceof Uint8Array ? content.length : 0),
    (written?.html.length ?? 0) + (written?.pictures?.length ?? 0),
  )
  return inMemory > MAX_BYTES_HERE || isLong(attachments.flatMap(({ path }) => (path ? String(path) : [])))
}

/**
 * The HTML with its data: pictures as parts of their own, and the plain text beside it. A picture
 * that names a part which the message will not have is taken out.
 */
function messageBodies({
  html: text,
  pictures: apart,
  otherCids = [],
}: NonNullable<MessageContent['written']>) {
  const { html: withCids, attachments: pictures } = extractInlineImages(
    apart ? withPictures(text, apart) : text,
  )
  const html = stripDanglingCidImages(withCids, new Set([...pictures.map(({ cid }) => cid), ...otherCids]))
  return {
    html: html && `${PAGE_START}${nested(html)}`,
    text: htmlToSendPlainText(html) || undefined,
    pictures,
  }
}

/** The editor puts a list behind the point that it belongs to. Some text readers number no further points then. */
const nested = (html: string): string => html.replace(/<\/li>(?=<[ou]l\b)/gi, '')
