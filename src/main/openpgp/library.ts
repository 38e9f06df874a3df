/** A small message can unpack to any size. */
const MAX_DECOMPRESSED_BYTES = 256 * 1024 * 1024

/** The library is large, so it is loaded when the first key or message is met. */
export async function loadOpenPgp() {
  const openpgp = await import('openpgp')
  openpgp.config.maxDecompressedMessageSize = MAX_DECOMPRESSED_BYTES
  return openpgp
}
