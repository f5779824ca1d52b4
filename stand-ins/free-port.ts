import { randomInt } from 'node:crypto';
import { createServer } from 'node:net';

/**
 * A port of this computer on which nothing listens. It is none of those that the system gives to connections: on a busy
 * computer one of these would often have it before whoever asked.
 */
export const freePort = () =>
  new Promise<number>((resolve) => {
    // Browsers open no page at 10080.
    const port = randomInt(11_000, 32_768);
    const server = createServer().on('error', () => resolve(freePort()));
    server.listen(port, '127.0.0.1', () => server.close(() => resolve(port)));
  });
