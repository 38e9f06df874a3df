/** Runs before the scripts of every page of the app, in a world that they cannot reach. */

import type { ByteUnitSystem } from '#main/foundation/format/ByteSize.ts'
import { APP_BASE_ARGUMENT, BYTE_UNITS_ARGUMENT } from '#main/foundation/startArguments.ts'
import { isAppRendererUrl, parseAppBase } from '#main/runtime/AppOrigin.ts'
import {
  expose,
  invoke,
  on,
  pathOfFile,
  platform,
  processArguments,
  send,
} from '#platform/page/bridgeRuntime.ts'
import { createAppBridge } from './appBridge.ts'

/**
 * Gives the text after the prefix in the first argument that starts with it: an argument equal to
 * the prefix yields an empty string, a missing one undefined.
 */
function startArgument(prefix: string): string | undefined {
  return processArguments.find(argument => argument.startsWith(prefix))?.slice(prefix.length)
}

// Decided once, before anything is exposed: a page at another address finds none of the bridge's
// globals.
if (isAppRendererUrl(location.href, parseAppBase(startArgument(APP_BASE_ARGUMENT)))) {
  const byteUnits = startArgument(BYTE_UNITS_ARGUMENT) as ByteUnitSystem | undefined
  const bridge = createAppBridge({ invoke, send, on, pathOfFile, platform, byteUnits })
  // Each top-level key becomes a global of its own, so groups of one name must already be merged
  // here.
  for (const [name, object] of Object.entries(bridge)) expose(name, object)
} else {
  console.error('[bridge] The page is not the app renderer, nothing is exposed:', location.href.slice(0, 200))
}
