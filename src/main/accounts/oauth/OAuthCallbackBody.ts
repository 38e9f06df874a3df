import type { IncomingMessage } from 'node:http'

const OAUTH_CALLBACK_MAX_BODY_BYTES = 65_536

/** Fails for a body over the limit. The request stays open then, so that it can still be answered. */
export function readOAuthCallbackBody(request: IncomingMessage): Promise<string> {
  return new Promise((resolve, reject) => {
    let chunks: Buffer[] = []
    let size = 0
    request.on('data', (chunk: Buffer) => {
      size += chunk.length
      if (size <= OAUTH_CALLBACK_MAX_BODY_BYTES) {
        chunks.push(chunk)
        return
      }
      chunks = []
      reject(new Error('OAuth callback body too large'))
    })
    request.on('end', () => resolve(Buffer.concat(chunks).toString()))
    request.on('error', reject)
  })
}
