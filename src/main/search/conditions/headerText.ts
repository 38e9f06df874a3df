import { parseHeadersBuffer } from '#main/mime/content/headerValues.ts'

/** Never the empty text: against that, "does not contain" would hold for every mail. */
export function extractHeaderString({
  headers,
  source,
}: {
  headers?: Buffer
  source?: Buffer
}): string | undefined {
  const lines = parseHeadersBuffer(source ?? headers)
  return lines.map(({ key, value }) => `${key}: ${value}`).join('\n') || undefined
}
