/*
 * Opens a small window with a static page and hands back a handle that pushes phase texts and
 * percentages into it until it is closed. The page is built as one HTML string with escaped texts;
 * later updates go in as short scripts run in the page. The handle shares the window variable with
 * the opening code, so after a failed creation, a destroyed window or a close, an update does
 * nothing. Work that reports by phase key goes through an adapter that translates the key before
 * it calls the handle.
 */
import { escapeAttribute } from '#main/foundation/escapeAttribute.ts'
import type { MessageKey, MessageParams } from '#main/i18n/mainI18n.ts'
import { t } from '#main/i18n/mainI18n.ts'
import { isLeaving } from '#main/runtime/exitState.ts'
import { staticWindowWebPreferences } from '#main/runtime/secureWebPreferences.ts'
import type { AppWindow } from '#platform/types.ts'
import { windows } from '#platform/windows.ts'

/**
 * A page that has not loaded by then is no longer waited for, so a load that hangs cannot hold up
 * the start.
 */
const LOAD_LIMIT_MS = 1_500
const SETTLE_MS = 500

interface SplashOptions {
  title: string
  phase: string | string[]
  /** A sliding bar for work that cannot tell how far it is. */
  mode?: 'indeterminate'
  hidePercentUntilUpdate?: boolean
  /** How long the page gets to paint before work that blocks the app begins. */
  settleMs?: number
}

export interface Splash {
  update(current: number, total: number, phase: string): void
  close(): void
}

/**
 * Keeps what follows the prefix: 'startupSplash.phase.finishing' gives 'finishing'. A key without
 * the prefix becomes never and drops out of the union, so a phase without a text fails the type
 * check.
 */
type Suffix<Key, Prefix extends string> = Key extends `${Prefix}${infer Rest}` ? Rest : never
type SplashPhase = Suffix<MessageKey, 'startupSplash.phase.'>
type SplashProgress = (done: number, total: number, phase: SplashPhase, params?: MessageParams) => void

/**
 * A small window that tells what the app does while long start-up work runs. Never rejects:
 * without a window the handle does nothing and the work goes on.
 */
export async function showStartupSplash(options: SplashOptions): Promise<Splash> {
  let window: AppWindow | null = null
  try {
    const splash = windows.create({
      width: 420,
      height: options.mode === 'indeterminate' ? 260 : 300,
      title: options.title,
      resizable: false,
      closable: false,
      backgroundColor: '#1a1a2e',
      page: staticWindowWebPreferences(),
    })
    // Kept before the load is awaited, so that close can still destroy the window when loading
    // fails.
    window = splash
    await Promise.race([splash.loadHTML(buildStartupSplashHtml(options)), pause(LOAD_LIMIT_MS)])
    await pause(options.settleMs ?? SETTLE_MS)
  } catch (error) {
    if (!isLeaving()) console.error('[Main] Could not show startup splash:', error)
  }

  return {
    update(current, total, phase) {
      // The indeterminate page has neither #bar nor #pct, so the script would find nothing to
      // write to.
      if (options.mode === 'indeterminate' || !window || window.isDestroyed()) return
      // 2 of 3 gives 67; a total of 0 gives 0.
      const percent = total > 0 ? Math.round((current / total) * 100) : 0
      window.page.evaluate(updateScript(phase, percent)).catch(() => {})
    },
    close() {
      // At once: a question that follows would be asked over it, and go with it.
      window?.destroy()
      window = null
    },
  }
}

export function splashPhaseText(phase: SplashPhase, params?: MessageParams): string {
  return t(`startupSplash.phase.${phase}` as MessageKey, params)
}

/** What migrations and maintenance report to. */
export function splashProgress(splash: Splash | null): SplashProgress {
  return (done, total, phase, params) => splash?.update(done, total, splashPhaseText(phase, params))
}

export function buildStartupSplashHtml({
  title,
  phase,
  mode,
  hidePercentUntilUpdate,
}: SplashOptions): string {
  // A single text and a list are both made a list. Each line is escaped before the joining, so
  // only the line breaks between them count as markup.
  const lines = [phase].flat().map(escapeAttribute).join('<br>')
  const progress =
    mode === 'indeterminate'
      ? '<div class="track"><div class="slider"></div></div>'
      : `<div class="track"><div id="bar"></div></div><div id="pct">${hidePercentUntilUpdate ? '&nbsp;' : '0%'}</div>`
  return `<!doctype html>
<html>
<head>
<meta charset="utf-8">
<meta http-equiv="Content-Security-Policy" content="default-src 'none'; style-src 'unsafe-inline'">
<title>${escapeAttribute(title)}</title>
<style>
  html, body { height: 100% }
  body {
    margin: 0; padding: 0 40px; box-sizing: border-box; display: flex; flex-direction: column;
    align-items: center; justify-content: center; gap: 18px; text-align: center;
    font-family: system-ui, sans-serif; color: #e8e8f0; background: #1a1a2e;
    cursor: default; user-select: none;
  }
  h1 { margin: 0; font-size: 18px; font-weight: 600 }
  #phase { font-size: 13px; line-height: 1.5; color: #a9a9c0 }
  #pct { font-size: 12px; color: #a9a9c0 }
  .track { width: 100%; height: 6px; border-radius: 3px; overflow: hidden; background: #2d2d48 }
  #bar { width: 0%; height: 100%; border-radius: 3px; background: #7c8cff; transition: width 0.3s }
  .slider { width: 30%; height: 100%; border-radius: 3px; background: #7c8cff; animation: slide 1.1s infinite }
  @keyframes slide { from { transform: translateX(-100%) } to { transform: translateX(334%) } }
</style>
</head>
<body>
<h1>${escapeAttribute(title)}</h1>
<div id="phase">${lines}</div>
${progress}
</body>
</html>`
}

/**
 * JSON.stringify turns the phase into a quoted string literal, so a quote or line break in it
 * cannot end the string early. textContent then shows it as plain text, which is why it is not
 * escaped for HTML here.
 */
function updateScript(phase: string, percent: number): string {
  return `
    document.getElementById('phase').textContent = ${JSON.stringify(phase)};
    document.getElementById('bar').style.width = '${percent}%';
    document.getElementById('pct').textContent = '${percent}%'`
}

function pause(ms: number): Promise<void> {
  return new Promise(resolve => setTimeout(resolve, ms))
}
