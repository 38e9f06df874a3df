import { parseAppBase } from './AppOrigin.ts'
import { buildRendererUrl } from './rendererUrl.ts'

/** What the guards compare addresses with. */
export const appBase = parseAppBase(buildRendererUrl())
