import { ref } from 'vue'
import type { NetworkStatus } from '#main/sync/channels.ts'
import { t } from '#pages/i18n.ts'

const isOnline = ref(true)
const wantsSignIn = ref(false)
const isServerDown = ref(false)
let isFollowing = false

/** Why something was refused: `text` for whoever is offline, who may still have a network. */
export const offlineText = (text: string): string =>
  useOnlineState().isServerDown.value ? t('mailboxFolderOps.errors.noConnection') : text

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
