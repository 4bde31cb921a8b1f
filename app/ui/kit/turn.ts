/** Lets other waiting work run first. Not a timer: after a few timers in a row, the browser makes each one wait 4 ms. */
export const nextTurn = (): Promise<void> =>
  new Promise(resolve => {
    const { port1, port2 } = new MessageChannel();
    port1.onmessage = () => resolve(port1.close());
    port2.postMessage(null);
  });
