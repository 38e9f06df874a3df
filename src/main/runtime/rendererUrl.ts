/**
 * The made-up origin that serves the app's pages. It exists only inside the
 * browser that the app started: `.invalid` never resolves anywhere.
 */
export const APP_ORIGIN = 'https://pendravell.invalid'

/** The address of the one page document; `route` such as "settings/accounts" opens that part of it. */
export function buildRendererUrl(route = ''): string {
  const path = route.replace(/^#/, '').replace(/^\//, '')
  return `${APP_ORIGIN}/index.html${path && `#/${path}`}`
}
