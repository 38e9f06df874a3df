import { cleanMail } from './cleanMail.ts'
import { portionsOf } from './nodeRecords.ts'

/** Runs in the frame of `cleanAway.ts`: cleans the mail that it is sent, and hands over a portion each time it is asked. */
addEventListener('message', ({ data, ports: [port] }: MessageEvent<string>) => {
  const { root, ...found } = cleanMail(data)
  const portions = portionsOf(root)
  const hand = () => port!.postMessage(portions.next().value ?? found)
  port!.onmessage = hand
  hand()
})
