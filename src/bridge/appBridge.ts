import type { ByteUnitSystem } from '#main/foundation/format/ByteSize.ts'
import { createCalls, type Transport } from './calls.ts'
import { GENERIC_CHANNELS } from './genericChannels.ts'
import {
  autodiscoverGroup,
  emailAccountMethods,
  localAccountGroup,
  oauthGroup,
} from './groups/accountGroups.ts'
import { storeGroup, updatesGroup, windowGroup } from './groups/appGroups.ts'
import { securityGroup, setupGroup } from './groups/securityGroups.ts'
import { smtpGroup } from './groups/sendingGroups.ts'

export interface BridgeHost extends Transport {
  platform: string
  byteUnits: ByteUnitSystem | undefined
  pathOfFile(file: File): Promise<string>
}

/** Everything that the app's pages can reach, by the name of its global object. */
export function createAppBridge(host: BridgeHost) {
  const { calls, generic } = createCalls(host, GENERIC_CHANNELS)
  return {
    channelAPI: { platform: host.platform, byteUnits: host.byteUnits, ...generic },
    emailAPI: emailAccountMethods(calls),
    localAccountAPI: localAccountGroup(calls),
    store: storeGroup(calls),
    windowAPI: windowGroup(calls, host.pathOfFile),
    smtpAPI: smtpGroup(calls),
    oauth: oauthGroup(calls),
    autodiscover: autodiscoverGroup(calls),
    updates: updatesGroup(calls),
    securityAPI: securityGroup(calls),
    setupAPI: setupGroup(calls),
  }
}

export type AppBridge = ReturnType<typeof createAppBridge>

declare global {
  interface Window extends AppBridge {}
}
