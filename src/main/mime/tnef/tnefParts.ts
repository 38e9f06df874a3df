const TNEF_ATTACHMENT_TYPES = ['application/ms-tnef', 'application/vnd.ms-tnef']
const TNEF_ATTACHMENT_NAME_PATTERN = /^win(?:mail)?(?:\s*\(\d+\))?\.dat$/

/** Begins the part id of a file that was taken out of a winmail.dat. No server knows such a part. */
export const TNEF_CHILD_PART_PREFIX = 'TNEF:'

export const MAX_TNEF_CONTAINER_BYTES = 25 * 1024 * 1024

export function isTNEFAttachment(
  filename: string | null | undefined,
  contentType: string | null | undefined,
): boolean {
  const type = (contentType ?? '').toLowerCase()
  if (TNEF_ATTACHMENT_TYPES.some(prefix => type.startsWith(prefix))) return true
  return TNEF_ATTACHMENT_NAME_PATTERN.test((filename ?? '').trim().toLowerCase())
}

export function isTNEFChildPartId(partId: unknown): boolean {
  return typeof partId === 'string' && partId.startsWith(TNEF_CHILD_PART_PREFIX)
}

export function buildTNEFChildPartId(containerPartId: string | null | undefined, child: number): string {
  return `${TNEF_CHILD_PART_PREFIX}${containerPartId || '0'}:${child}`
}
