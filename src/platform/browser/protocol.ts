/** The parts of the browser's own protocol that the shell listens to. */

import type { FileField } from './fileField.ts'

export interface TargetInfo {
  targetId: string
  type: string
  /** "prerender" while a page waits out of sight. */
  subtype?: string
  openerId?: string
  url: string
  /** Whether a program has entered it. */
  attached: boolean
}

export interface BrowserBounds {
  left: number
  top: number
  width: number
  height: number
  windowState: 'normal' | 'minimized' | 'maximized' | 'fullscreen'
}

export interface PausedRequest {
  requestId: string
  frameId: string
  /** 'Document', 'Script', 'Image', … */
  resourceType: string
  request: { url: string }
}

export interface FrameInfo {
  id: string
  parentId?: string
  url: string
  urlFragment?: string
}

interface ContextInfo {
  id: number
  /** Unlike the id it never comes back after the page has changed its process. */
  uniqueId: string
  name: string
  auxData: { frameId: string; isDefault: boolean }
}

interface ConsoleValue {
  value?: unknown
  description?: string
}

export interface ExceptionDetails {
  text: string
  exception?: ConsoleValue
  executionContextId?: number
}

type Params = {
  'Target.attachedToTarget': { sessionId: string; targetInfo: TargetInfo }
  'Target.targetInfoChanged': { targetInfo: TargetInfo }
  'Target.detachedFromTarget': { sessionId: string }
  'Fetch.requestPaused': PausedRequest
  'Inspector.targetCrashed': object
  'Page.frameAttached': { frameId: string; parentFrameId: string }
  'Page.frameNavigated': { frame: FrameInfo }
  'Page.frameDetached': { frameId: string; reason: 'remove' | 'swap' }
  'Page.navigatedWithinDocument': { frameId: string; url: string }
  'Page.frameStartedLoading': { frameId: string }
  'Page.lifecycleEvent': { frameId: string; name: string }
  'Page.fileChooserOpened': FileField
  'Page.javascriptDialogOpening': { type: 'alert' | 'confirm' | 'prompt' | 'beforeunload' }
  'Runtime.executionContextCreated': { context: ContextInfo }
  'Runtime.executionContextDestroyed': { executionContextId: number }
  'Runtime.executionContextsCleared': object
  'Runtime.bindingCalled': { name: string; payload: string; executionContextId: number }
  'Runtime.consoleAPICalled': { type: string; args: ConsoleValue[]; executionContextId: number }
  'Runtime.exceptionThrown': { exceptionDetails: ExceptionDetails }
}

/** Every event with the session it belongs to; the browser's own have none. */
export type BrowserEvents = { [M in keyof Params]: [params: Params[M], sessionId: string | undefined] }
