import { listSubkeys } from './WindowsRegistry.ts'

const MICROSOFT = 'HKEY_CURRENT_USER\\Software\\Microsoft'
const officeKey = (version: string) => `${MICROSOFT}\\Office\\${version}\\Outlook\\Profiles`

/** Their subkeys are Outlook's mail profiles. */
export const OUTLOOK_PROFILE_REGISTRY_PATHS = [
  officeKey('16.0'),
  `${MICROSOFT}\\Windows NT\\CurrentVersion\\Windows Messaging Subsystem\\Profiles`,
  ...['15.0', '14.0', '12.0'].map(officeKey),
]

export const hasOutlookRegistryProfiles = () =>
  OUTLOOK_PROFILE_REGISTRY_PATHS.some(key => listSubkeys(key).length > 0)
