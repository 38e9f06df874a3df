import { inThread } from '#main/mime/parser/messageThreads.ts'
import { loadOpenPgp } from '../library.ts'
import { separateKeys } from './PGPManager.ts'

const BEGIN_PUBLIC = '-----BEGIN PGP PUBLIC KEY BLOCK-----'
const END_PUBLIC = '-----END PGP PUBLIC KEY BLOCK-----'
const BEGIN_PRIVATE = '-----BEGIN PGP PRIVATE KEY BLOCK-----'
const MAX_KEYS_PER_PART = 50
const TAG_SECRET_KEY = 5
const TAG_PUBLIC_KEY = 6

interface KeyCandidates {
  publicArmored: string[]
  /** Private keys are counted and never taken. */
  privateCount: number
}

export function extractArmoredPublicKeyBlocks(text: string | null | undefined): string[] {
  const blocks: string[] = []
  for (let from = 0; text && blocks.length < MAX_KEYS_PER_PART; ) {
    const begin = text.indexOf(BEGIN_PUBLIC, from)
    const end = begin < 0 ? -1 : text.indexOf(END_PUBLIC, begin)
    if (end < 0) break
    from = end + END_PUBLIC.length
    blocks.push(text.slice(begin, from))
  }
  return blocks
}

/** `allowBinary`: the part is a key file, so it may hold keys without armor. */
export const extractPublicKeyCandidates = inThread(
  'extractPublicKeyCandidates',
  async (data: Buffer, { allowBinary = false }: { allowBinary?: boolean } = {}): Promise<KeyCandidates> => {
    const text = data.toString()
    const blocks = extractArmoredPublicKeyBlocks(text)
    const armored = {
      publicArmored: (await Promise.all(blocks.map(separateKeys))).flat().slice(0, MAX_KEYS_PER_PART),
      privateCount: text.split(BEGIN_PRIVATE).length - 1,
    }
    const isArmored = armored.publicArmored.length + armored.privateCount > 0
    return !isArmored && allowBinary && startsWithKeyPacket(data) ? readBinaryKeys(data) : armored
  },
)

function startsWithKeyPacket(bytes: Buffer): boolean {
  const first = bytes[0] ?? 0
  const tag = first & 0x40 ? first & 0x3f : (first >> 2) & 0x0f
  return first >= 0x80 && (tag === TAG_PUBLIC_KEY || tag === TAG_SECRET_KEY)
}

async function readBinaryKeys(binaryKeys: Buffer): Promise<KeyCandidates> {
  const keys = await (await loadOpenPgp()).readKeys({ binaryKeys }).catch(() => [])
  const publicKeys = keys.filter(key => !key.isPrivate())
  return {
    publicArmored: publicKeys.slice(0, MAX_KEYS_PER_PART).map(key => key.armor()),
    privateCount: keys.length - publicKeys.length,
  }
}
