// The package brings no types; these are the parts of it that the app uses.
declare module 'mailsplit' {
  import type { Transform } from 'node:stream'

  export interface SplitterNode {
    type: 'node'
    parentNode: SplitterNode | false
    contentType: string | false
    multipart: string | false
    disposition: string | false
    filename: string | false
    encoding: string | false
    charset: string | false
    getHeaders(): Buffer
    /** Undoes the node's transfer encoding. */
    getDecoder(): Transform
  }

  /** 'body' is content of the last node, 'data' the delimiters and what stands around them. */
  export type SplitterChunk = SplitterNode | { type: 'body' | 'data'; value: Buffer }

  const mailsplit: {
    Splitter: new (options: { ignoreEmbedded?: boolean; maxChildNodes?: number }) => Transform
  }
  export default mailsplit
}
