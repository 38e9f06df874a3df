/** Lets keys and clicks get in before what follows. */
export function turn(): Promise<void> {
  return new Promise(resolve => {
    if (!document.hidden) return void setTimeout(resolve)
    // A timer would wait for a second in a window that nobody sees.
    const { port1, port2 } = new MessageChannel()
    port1.onmessage = () => {
      port1.close()
      resolve()
    }
    port2.postMessage(null)
  })
}
