import { app } from '#platform/app.ts'
import type { Page } from '#platform/types.ts'

/**
 * A hidden window still stands in the taskbar, with its title and a picture of its
 * page. While it does, both tell nothing. The page keeps its state.
 */
export function concealPage(page: Page): void {
  run(
    page,
    `globalThis.uncoveredTitle ??= document.title
     document.title = ${JSON.stringify(app.name)}
     document.documentElement.style.setProperty('content-visibility', 'hidden', 'important')`,
  )
}

export function uncoverPage(page: Page): void {
  run(
    page,
    `document.title = globalThis.uncoveredTitle ?? document.title
     delete globalThis.uncoveredTitle
     document.documentElement.style.removeProperty('content-visibility')`,
  )
}

function run(page: Page, statements: string): void {
  page.evaluate(`void (() => { ${statements} })()`).catch(() => {})
}
