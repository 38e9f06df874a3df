import { ImapFlow } from 'imapflow'

/** Connects another mail program, which works on the server past the app. */
export async function connectOtherProgram(
  port: number,
  user: string,
  password = 'secret',
): Promise<ImapFlow> {
  const client = new ImapFlow({
    host: '127.0.0.1',
    port,
    secure: false,
    doSTARTTLS: false,
    auth: { user, pass: password },
    logger: false,
    disableAutoIdle: true,
  })
  // What is asked next fails, too.
  client.on('error', () => {})
  await client.connect()
  return client
}
