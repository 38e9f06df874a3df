/** The published addresses of the providers that a user can sign in at. */
const SERVERS = {
  googleAccounts: 'https://accounts.google.com',
  googleTokens: 'https://oauth2.googleapis.com',
  googlePeople: 'https://people.googleapis.com',
  icloudContacts: 'https://contacts.icloud.com',
  microsoft: 'https://login.microsoftonline.com',
  microsoftGraph: 'https://graph.microsoft.com',
  zoom: 'https://zoom.us',
  zoomApi: 'https://api.zoom.us',
} as const

/**
 * In development `ZV_SIGN_IN_SERVER` (of the environment or the environment file) names one server
 * that stands in for all of them; their paths differ.
 */
export function signInUrl(server: keyof typeof SERVERS, path: string): URL {
  return new URL(path, process.env.ZV_SIGN_IN_SERVER || SERVERS[server])
}

/** The scope that opens a Google mailbox by IMAP and SMTP. */
export const GOOGLE_MAIL_SCOPE = 'https://mail.google.com/'

/** Microsoft's permissions are named below the service that they are for. */
export const OUTLOOK_RESOURCE = 'https://outlook.office.com'
export const GRAPH_RESOURCE = 'https://graph.microsoft.com'
