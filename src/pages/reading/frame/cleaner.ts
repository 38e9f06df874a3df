import type { Cleaning } from './cleanAway.ts'
import { cleanMail } from './cleanMail.ts'
import { portionsOf } from './nodeRecords.ts'

/** Runs in the frame of `cleanAway.ts`: cleans the mail that it is sent, and hands over a portion for each that the window has built. */
addEventListener('message', ({ data, source, ports: [port] }: MessageEvent<Cleaning>) => {
  if (source !== parent) return
  const { root, ...found } = cleanMail(data.html, data)
  const portions = portionsOf(root)
  const hand = () => port!.postMessage(portions.next().value ?? found)
  port!.onmessage = hand
  // The window builds one while the next is on its way.
  hand()
  hand()
})
