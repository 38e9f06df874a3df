import type { AppWindow } from '#platform/types.ts'
import { windows } from '#platform/windows.ts'
import { isAppRendererUrl } from './AppOrigin.ts'
import { getAppBase } from './appBase.ts'

/** The open settings window; there is never more than one. */
export function currentSettingsWindow(): AppWindow | null {
  return windows.all().find(window => !window.isDestroyed() && showsSettings(window.page.getURL())) ?? null
}

/** Closes it the normal way, so that its page saves and its parent window is uncovered. */
export function closeSettingsWindow(): void {
  currentSettingsWindow()?.close()
}

function showsSettings(url: string): boolean {
  return isAppRendererUrl(url, getAppBase()) && /^#\/settings(\/|$)/.test(new URL(url).hash)
}
