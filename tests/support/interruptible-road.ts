import { type AddressInfo, connect, createServer, type Socket } from 'node:net';

/** A way to a service that can be cut while something is carried over it. */
export async function interruptibleRoad({ hostname, port }: URL) {
  const sockets = new Set<Socket>();
  let open = true;
  let carried = 0;
  const road = createServer((near) => {
    if (!open) return near.destroy();
    const far = connect(Number(port), hostname);
    for (const socket of [near, far]) {
      sockets.add(socket);
      socket
        .on('error', () => {})
        .on('close', () => {
          sockets.delete(socket);
          near.destroy();
          far.destroy();
        });
    }
    far.on('data', ({ length }) => {
      carried += length;
    });
    near.pipe(far).pipe(near);
  });
  await new Promise<void>((done) => road.listen(0, '127.0.0.1', done));
  const drop = () => {
    for (const socket of sockets) socket.destroy();
  };
  return {
    origin: `http://127.0.0.1:${(road.address() as AddressInfo).port}`,
    carried: () => carried,
    cut(milliseconds: number) {
      open = false;
      drop();
      setTimeout(() => {
        open = true;
      }, milliseconds);
    },
    close() {
      drop();
      road.close();
    },
  };
}
