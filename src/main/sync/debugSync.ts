/** Logs the details of the folder work while ZV_DEBUG_SYNC is set. */
export function debugSync(...message: unknown[]): void {
  if (/^(1|true|yes|on)$/i.test(process.env.ZV_DEBUG_SYNC ?? '')) console.info(...message)
}
