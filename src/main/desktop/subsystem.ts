import type { Subsystem } from '#main/runtime/requests.ts'
import type { DesktopRequests } from './channels.ts'
import { createFolder } from './createFolder.ts'
import { windowRequests } from './IPC-WindowAPI.ts'

export const desktopSubsystem: Subsystem<DesktopRequests> = {
  requests: { ...windowRequests, 'create-new-mailbox': (_event, folder) => createFolder(folder) },
}
