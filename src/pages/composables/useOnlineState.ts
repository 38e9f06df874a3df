import { ref } from 'vue'

const isOnline = ref(true)
let isFollowing = false

/** Whether the mail servers can be reached, as the main process last found. */
export function useOnlineState() {
  if (!isFollowing) {
    isFollowing = true
    const take = (status: { isOnline: boolean }) => {
      isOnline.value = status.isOnline
    }
    window.channelAPI.on('network:status-changed', take)
    window.channelAPI.invoke('network:status').then(take, error => console.error('No network status:', error))
  }
  return { isOnline }
}
