import { broadcast } from '#main/runtime/windowEvents.ts'

/** What has come of a file, or of the whole mail around it. The next connection goes on from there. */
export interface Transfer {
  /** Of all files that come with it. */
  readonly ids: readonly number[]
  readonly pieces: Buffer[]
  received: number
  /** How much the server has of it; 0 until it has told. */
  total: number
  isStopped: boolean
  readonly ended: Promise<void>
  end(): void
}

/** By attachment. Everybody who wants a file shares one transfer. */
const underWay = new Map<number, Transfer>()

export function beginTransfer(ids: readonly number[]): Transfer {
  const { promise: ended, resolve } = Promise.withResolvers<void>()
  const transfer: Transfer = {
    ids,
    pieces: [],
    received: 0,
    total: 0,
    isStopped: false,
    ended,
    end() {
      for (const id of ids) if (underWay.get(id) === transfer) underWay.delete(id)
      resolve()
    },
  }
  for (const id of ids) underWay.set(id, transfer)
  return transfer
}

export function transferOf(id: number): Transfer | undefined {
  return underWay.get(id)
}

/** The user does not want to wait for these files any longer. */
export function stopTransfers(ids: readonly number[]): void {
  for (const id of ids) {
    const transfer = underWay.get(id)
    if (!transfer) continue
    transfer.isStopped = true
    transfer.end()
  }
}

export function tellProgress({ ids, received, total }: Transfer, isCutOff = false): void {
  if (ids.length > 0) broadcast('attachment:progress', { ids, received, total, isCutOff })
}
