import type { Socket } from 'node:net';
import type { Client, ClientChannel } from 'ssh2';

// Whoever has broken into a website decides what its server sends, and when. Here is what keeps that from holding up others.

/** In bytes. The library lets a server send some 4 MB that nobody has read yet. */
const MOST_UNREAD = 8 * 1024 * 1024;

/** A server that breaks the rules of SSH must neither end the whole service nor fill its memory. */
export function withstand(client: Client, channel: ClientChannel) {
  for (const stream of [channel, channel.stderr]) {
    // So it is told that something came after the end.
    stream.on('error', () => {});
    const give = stream.push.bind(stream);
    stream.push = (piece) => {
      if (stream.readableLength > MOST_UNREAD) client.destroy();
      return give(piece);
    };
  }
}

/**
 * Node reads up to 2 MB of a connection before others get their turn, which a server can fill with tiny messages that take
 * seconds. One that asks without end is heard on when it has read the answers.
 */
export function inTurns(connection: Socket): Socket {
  const goOn = () => connection.resume();
  return connection.on('data', () => {
    connection.pause();
    if (connection.writableLength > MOST_UNREAD) connection.once('drain', goOn);
    else setImmediate(goOn);
  });
}

const LAST_WORDS = 3000;

/** Ends a channel, also where its server never says that it is over: whoever waits for that would hold up others. */
export function closeChannel(channel: ClientChannel) {
  channel.close();
  const over = () => [channel, channel.stderr].map((stream) => stream.emit('close'));
  setTimeout(over, LAST_WORDS).unref();
}
