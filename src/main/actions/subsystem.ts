import type { Subsystem } from '#main/runtime/requests.ts'
import type { ActionRequests } from './channels.ts'
import { mailActionRequests } from './MailActionsDAO.ts'

export const actionsSubsystem: Subsystem<ActionRequests> = { requests: mailActionRequests }
