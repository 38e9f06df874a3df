/** More than the largest mail that most servers take. */
const MAX_UNPACKED_BYTES = 64 * 1024 * 1024
/** Even tables and logs hardly pack better, as the files of a mail are written in Base64. */
const MAX_EXPANSION = 4

/** A small message can unpack to any size: what it may come to grows with its own length. */
export const unpackingLimit = ({ length }: string | Uint8Array) => ({
  maxDecompressedMessageSize: Math.max(MAX_UNPACKED_BYTES, MAX_EXPANSION * length),
})

let loading: Promise<typeof import('openpgp')> | undefined

/** Some programs put padding behind compressed data. The runtime's decompression refuses that, the library's own does not. */
async function importLibrary() {
  const { DecompressionStream } = globalThis
  Reflect.deleteProperty(globalThis, 'DecompressionStream')
  try {
    return await import('openpgp')
  } finally {
    Object.assign(globalThis, { DecompressionStream })
  }
}

/**
 * The library is large, so it is loaded when the first key or message is met. By itself it refuses keys that nobody should
 * make any more. They may be all that somebody has, and what they signed years ago is no forgery: the user is warned.
 */
export async function loadOpenPgp() {
  loading ??= importLibrary()
  const openpgp = await loading
  const { md5, ripemd } = openpgp.enums.hash
  Object.assign(openpgp.config, {
    maxDecompressedMessageSize: MAX_UNPACKED_BYTES,
    rejectPublicKeyAlgorithms: new Set(),
    rejectCurves: new Set(),
    minRSABits: 1023,
    rejectMessageHashAlgorithms: new Set([md5, ripemd]),
  })
  return openpgp
}
