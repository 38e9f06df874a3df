import type { Toast } from '#main/runtime/channels.ts'

/** What the main process tells a window that cannot show it yet. */
const notices: Toast[] = []
let stopCollecting = () => {}

export function collectNotices(): void {
  stopCollecting = window.channelAPI.on('show-toast', notice => void notices.push(notice))
}

export function takeEarlyNotices(): Toast[] {
  stopCollecting()
  return notices.splice(0)
}
