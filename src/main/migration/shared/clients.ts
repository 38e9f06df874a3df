type Platform = 'darwin' | 'win32' | 'linux'

export const CLIENT_DISPLAY_NAMES = {
  thunderbird: 'Mozilla Thunderbird',
  'apple-mail': 'Apple Mail',
  outlook: 'Microsoft Outlook',
  'em-client': 'eM Client',
  mailbird: 'Mailbird',
  mailspring: 'Mailspring',
  spark: 'Spark',
  airmail: 'Airmail',
  mailmate: 'MailMate',
  postbox: 'Postbox',
  seamonkey: 'SeaMonkey',
  evolution: 'Evolution',
  'claws-mail': 'Claws Mail',
  geary: 'Geary',
  kmail: 'KMail',
}

export type ClientId = keyof typeof CLIENT_DISPLAY_NAMES

export const CLIENT_PLATFORM_SUPPORT: Record<ClientId, Platform[]> = {
  thunderbird: ['darwin', 'win32', 'linux'],
  'apple-mail': ['darwin'],
  outlook: ['darwin', 'win32'],
  'em-client': ['darwin', 'win32'],
  mailbird: ['darwin', 'win32'],
  mailspring: ['darwin', 'win32', 'linux'],
  spark: ['darwin'],
  airmail: ['darwin'],
  mailmate: ['darwin'],
  postbox: ['darwin', 'win32'],
  seamonkey: ['darwin', 'win32', 'linux'],
  evolution: ['linux'],
  'claws-mail': ['linux'],
  geary: ['linux'],
  kmail: ['linux'],
}

export const isClientId = (value: unknown): value is ClientId =>
  typeof value === 'string' && Object.hasOwn(CLIENT_PLATFORM_SUPPORT, value)

/** 'rules-only': no accounts, but rules, signatures or tags. 'permission-required': the system refused the read. */
export type ProfileDataState = 'ready' | 'rules-only' | 'no-data' | 'permission-required'

const IMPORTABLE_PROFILE_STATES: ProfileDataState[] = ['ready', 'rules-only']

export const isImportableState = (state: ProfileDataState) => IMPORTABLE_PROFILE_STATES.includes(state)

export interface DetectedProfile {
  client: ClientId
  name: string
  /** The folder that the program's reader is given. */
  path: string
  dataState: ProfileDataState
  isDefault: boolean
  lastModified?: Date
}

export interface ClientDetectionResult {
  client: ClientId
  detected: boolean
  importable: boolean
  permissionBlocked: boolean
  profileCount: number
  profiles: DetectedProfile[]
}
