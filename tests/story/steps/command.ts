import { randomUUID } from 'node:crypto';
import { WebSocket } from 'ws';
import { readFromSshServer, sshBytes, sshChannelPath } from '../../../shared/cloud/index.ts';
import type { Person, World } from '../world.ts';

/** Runs a command in the website's folder, by an access of the person. Answers whether it ended well. */
export async function runOnWebsite(
  world: World,
  person: Person,
  access: { org: string; run: string },
  command: string,
): Promise<boolean> {
  const address = world.cloud.origin.replace('http', 'ws');
  const path = sshChannelPath({ ...access, channel: randomUUID() });
  const { cookie } = await world.callerOf(person);
  const socket = new WebSocket(address + path, { headers: { cookie } });
  return new Promise((resolve) => {
    socket.on('open', () => socket.send(sshBytes({ type: 'open', kind: 'exec', command })));
    socket.on('message', (data) => {
      const message = readFromSshServer(data);
      if (message?.type === 'started') socket.send(sshBytes({ type: 'eof' }));
      if (message?.type !== 'exit' && message?.type !== 'refused') return;
      socket.close();
      resolve(message.type === 'exit' && message.code === 0);
    });
    socket.on('error', () => resolve(false));
    socket.on('close', () => resolve(false));
  });
}
