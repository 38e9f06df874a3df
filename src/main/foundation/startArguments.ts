/** What the main process tells the bridge at a page's start stands behind these prefixes. */
export const APP_BASE_ARGUMENT = '--zv-app-base='
export const BYTE_UNITS_ARGUMENT = '--zv-byte-units='
