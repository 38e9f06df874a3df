import { onScopeDispose } from 'vue'
import type { EventName, Events } from '#bridge/channels.ts'

/** Follows an event of the main process for as long as the calling component or scope lives. */
export function useEvent<C extends EventName>(channel: C, callback: Events[C]): void {
  onScopeDispose(window.channelAPI.on(channel, callback))
}
