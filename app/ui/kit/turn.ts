/** Lets other waiting work run first. Uses no timer, because the browser delays each one by 4 ms after a few in a row. */
export const nextTurn = (): Promise<void> =>
  new Promise(resolve => {
    const { port1, port2 } = new MessageChannel();
    port1.onmessage = () => resolve(port1.close());
    port2.postMessage(null);
  });
