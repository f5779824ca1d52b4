import type { ServerAddress, StepOutcome } from '../../shared/cloud/index.ts';
import type { Services } from '../http/route.ts';
import { moveServer, verifyNewest } from './connection.ts';
import { beginExploration, type PersonsHosting } from './explorations/index.ts';

type Explored = { chatId?: string | undefined; runId?: string | undefined };

/** Signs in to the server that the person trusts, and has their AI look for its websites. */
export async function verifyAndExplore(
  services: Services,
  asked: PersonsHosting,
  seen: { fingerprint: string; trustServer: boolean },
): Promise<StepOutcome & Explored> {
  const verified = await verifyNewest(services, asked.hostingId, seen);
  return verified.ok ? { ...verified, ...(await explored(services, asked)) } : verified;
}

/** Moves the access to another address, and looks for websites there once it is known to be the same server. */
export async function moveAndExplore(
  services: Services,
  asked: PersonsHosting,
  server: ServerAddress,
) {
  const moved = await moveServer(services, asked.hostingId, server);
  return moved.identity === 'same' ? { ...moved, ...(await explored(services, asked)) } : moved;
}

/** Where nothing is explored, or a colleague's AI does it already, the access works all the same. */
async function explored({ database }: Services, asked: PersonsHosting): Promise<Explored> {
  const { chatId, runId } = await beginExploration(database, asked);
  return { chatId, runId };
}
