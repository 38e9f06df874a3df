/** A small message can unpack to any size. */
const MAX_DECOMPRESSED_BYTES = 256 * 1024 * 1024

/**
 * The library is large, so it is loaded when the first key or message is met. By itself it refuses keys that nobody should
 * make any more. They may be all that somebody has, and what they signed years ago is no forgery: the user is warned.
 */
export async function loadOpenPgp() {
  const openpgp = await import('openpgp')
  const { md5, ripemd } = openpgp.enums.hash
  Object.assign(openpgp.config, {
    maxDecompressedMessageSize: MAX_DECOMPRESSED_BYTES,
    rejectPublicKeyAlgorithms: new Set(),
    rejectCurves: new Set(),
    minRSABits: 1023,
    rejectMessageHashAlgorithms: new Set([md5, ripemd]),
  })
  return openpgp
}
