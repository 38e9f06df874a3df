import { processByteUnitSystem } from '#main/foundation/format/ByteSize.ts'
import { APP_BASE_ARGUMENT, BYTE_UNITS_ARGUMENT } from '#main/foundation/startArguments.ts'
import type { PagePreferences } from '#platform/types.ts'
import { buildRendererUrl } from './rendererUrl.ts'

/** For windows that load the app's page document. */
export function appWindowWebPreferences(): PagePreferences {
  return {
    bridge: 'app',
    bridgeArguments: [
      `${APP_BASE_ARGUMENT}${buildRendererUrl()}`,
      `${BYTE_UNITS_ARGUMENT}${processByteUnitSystem()}`,
    ],
  }
}

/**
 * For windows that show a document which the main process wrote. `extra` can take
 * rights away or name a bridge of the document's own, never the app's.
 */
export function staticWindowWebPreferences(
  extra: Omit<PagePreferences, 'bridge' | 'bridgeArguments'> & { bridge?: 'key-prompt' } = {},
): PagePreferences {
  return { ...extra }
}
