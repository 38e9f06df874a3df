import { ref } from 'vue'
import type { NetworkStatus } from '#main/sync/channels.ts'

const isOnline = ref(true)
const wantsSignIn = ref(false)
const isServerDown = ref(false)
let isFollowing = false

/** Whether the mail servers can be reached, as the main process last found, and if not, whether only they are to blame or a login page is in the way. */
export function useOnlineState() {
  if (!isFollowing) {
    isFollowing = true
    const take = (status: NetworkStatus) => {
      isOnline.value = status.isOnline
      wantsSignIn.value = status.wantsSignIn === true
      isServerDown.value = status.isServerDown === true
    }
    window.channelAPI.on('network:status-changed', take)
    window.channelAPI.invoke('network:status').then(take, error => console.error('No network status:', error))
  }
  return { isOnline, wantsSignIn, isServerDown }
}
