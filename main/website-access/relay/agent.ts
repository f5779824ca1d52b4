import { createServer, type Server, type Socket } from 'node:net';
import ssh2, { type ParsedKey } from 'ssh2';

const REQUEST_IDENTITIES = 11;
const SIGN_REQUEST = 13;
const EXTENSION = 27;
const FAILURE = 5;
const EXTENSION_FAILURE = 28;
const LARGEST_FRAME = 1_048_576;

/**
 * An SSH agent that knows one key, so that the key never lies in a file. The caller listens on it, and ends
 * the connections that it adds to the set.
 */
export function createSshAgent(key: ParsedKey, connections: Set<Socket>): Server {
  return createServer((socket) => {
    connections.add(socket);
    socket.on('close', () => connections.delete(socket));
    socket.on('error', () => {});

    const protocol = answering(key);
    protocol.on('error', () => socket.destroy());
    protocol.on('data', (reply: Buffer) => socket.write(reply));
    socket.on('close', () => protocol.destroy());

    let waiting: Buffer = Buffer.alloc(0);
    socket.on('data', (data: Buffer) => {
      waiting = Buffer.concat([waiting, data]);
      while (waiting.length >= 4) {
        const length = waiting.readUInt32BE(0);
        if (length === 0 || length > LARGEST_FRAME) {
          socket.destroy();
          return;
        }
        if (waiting.length < 4 + length) return;
        const frame = waiting.subarray(0, 4 + length);
        waiting = waiting.subarray(4 + length);
        const type = frame[4];
        if (type === REQUEST_IDENTITIES || type === SIGN_REQUEST) protocol.write(frame);
        // The system's client begins with an extension request and waits for its answer; the library has none.
        else socket.write(reply(type === EXTENSION ? EXTENSION_FAILURE : FAILURE));
      }
    });
  });
}

const reply = (type: number) => Buffer.from([0, 0, 0, 1, type]);

function answering(key: ParsedKey) {
  const protocol = new ssh2.AgentProtocol(false);
  protocol.on('identities', (request) => protocol.getIdentitiesReply(request, [key]));
  protocol.on('sign', (request, wanted, data, { hash }) => {
    if (!wanted.getPublicSSH().equals(key.getPublicSSH())) return protocol.failureReply(request);
    protocol.signReply(request, key.sign(data, hash));
  });
  return protocol;
}
