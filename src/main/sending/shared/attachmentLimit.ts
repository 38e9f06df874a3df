import { type ByteUnitSystem, byteUnitBase } from '#main/foundation/format/ByteSize.ts'

const DEFAULT_LIMIT_MB = 25

function normalizeMaxAttachmentSizeMB(value: unknown): number {
  return typeof value === 'number' && Number.isFinite(value) && value > 0 ? value : DEFAULT_LIMIT_MB
}

/** A megabyte is what the desktop's file manager calls one. */
export function attachmentLimitBytes(megabytes: unknown, system: ByteUnitSystem): number {
  return normalizeMaxAttachmentSizeMB(megabytes) * byteUnitBase(system) ** 2
}
