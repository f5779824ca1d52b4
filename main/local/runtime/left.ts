import { once } from 'node:events';
import { connect } from 'node:net';
import { readTemplates, routedSocket } from './templates.ts';

/** Whether a website in the Local app is still led to a closed server of ours that has ended: its visitors see an error. */
export async function isLeft(sitePath: string): Promise<boolean> {
  const socket = routedSocket(await readTemplates(sitePath));
  if (!socket) return false;
  const client = connect(socket);
  return once(client, 'connect')
    .then(
      () => false,
      () => true,
    )
    .finally(() => client.destroy());
}
