import { signInAt } from '#pages/accountSetup/signIn.ts'

export const SOURCES = ['file', 'google', 'microsoft', 'icloud'] as const
export type Source = (typeof SOURCES)[number]

const READ_CONTACTS = {
  google: 'https://www.googleapis.com/auth/contacts.readonly',
  microsoft: 'https://graph.microsoft.com/Contacts.Read',
}

/** The file to import, which for an address book is a temporary one; null when the user chose none. */
export async function obtainFile(
  source: Source,
  apple: { id: string; password: string },
  signal: AbortSignal,
): Promise<{ filePath: string } | { error: string } | null> {
  const { contactAPI } = window
  if (source === 'file') return contactAPI.chooseImportFile()
  if (source === 'icloud') return contactAPI.fetchIcloudContacts(apple.id, apple.password)
  // At Microsoft, the sign-in of personal accounts also takes those of work and school.
  const signIn = await signInAt(source, 'outlook', signal, [READ_CONTACTS[source]])
  if (signal.aborted) return null
  if (!signIn.ok) return { error: signIn.problem }
  const token = signIn.credentials.oauth_access_token ?? ''
  return source === 'google'
    ? contactAPI.fetchGoogleContacts(token)
    : contactAPI.fetchMicrosoftContacts(token)
}
