import { type DocumentBase, parseAppBase } from './AppOrigin.ts'
import { buildRendererUrl } from './rendererUrl.ts'

let appBase: DocumentBase | null = null

/** What the guards compare addresses with; without it they refuse everything. */
export function getAppBase(): DocumentBase | null {
  appBase ??= parseAppBase(buildRendererUrl())
  return appBase
}
