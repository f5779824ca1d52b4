import { randomUUID } from 'node:crypto';
import { parsedJson } from '../../shared/parsed.ts';
import type { Turn } from './behaviour.ts';

/** What the app tells the agent of a conversation that explores a server. */
const ORDER = 'call trellane_hosting_discovery with operation "guide"';
const MOST_STEPS = 40;

interface Candidate {
  id: string;
  hostname: string;
  sitePath: string | null;
  platform: string;
}
interface Seen {
  error?: string;
  run?: { status: string };
  candidates: Candidate[];
  folders: string[];
}

export const exploresServer = ({ instructions }: Turn) => instructions.includes(ORDER);

/**
 * Looks for websites in the login's own folder, and in nothing else: the rest of an example server is the person's
 * own computer. What was seen before is not looked at again.
 */
export async function exploreServer(turn: Turn) {
  const ask = async <Answer>(operation: string, fields: object = {}) => {
    const { text } = await turn.callAppTool('trellane_hosting_discovery', { operation, ...fields });
    return (parsedJson(text) ?? { error: text }) as Answer & { error?: string };
  };
  const { context, error } = await ask<{ context: object }>('guide');
  if (error) return turn.say(error);
  const status = await ask<Seen>('status', context);
  if (status.error) return turn.say(status.error);
  const { run, candidates, folders } = status;
  if (run?.status !== 'running') return turn.say(`This exploration is ${run?.status}.`);

  const found = new Map(candidates.map((candidate) => [candidate.id, candidate]));
  const waiting = folders.length || candidates.length ? folders : ['~'];
  for (let step = 0; waiting.length && step < MOST_STEPS; step++) {
    const path = waiting.shift();
    const observation = { kind: 'directory', path };
    const seen = await ask<Seen>('observe', { ...context, requestId: randomUUID(), observation });
    if (seen.error) {
      turn.say(`${seen.error}\n`);
      break;
    }
    waiting.push(...seen.folders);
    for (const candidate of seen.candidates) {
      found.set(candidate.id, candidate);
      turn.say(`- ${candidate.hostname}: ${candidate.sitePath}\n`);
    }
  }

  for (const { id: candidateId, hostname, platform } of found.values()) {
    if (platform !== 'wordpress') continue;
    const about = { ...context, candidateId };
    const next = (operation: string) => ask<{ result: string }>(operation, about);
    let { result } = await next('capabilities');
    if (result === 'wpcli-missing') ({ result } = await next('prepare-wordpress'));
    if (result === 'ready') ({ result } = await next('verify-wordpress'));
    turn.say(`- ${hostname} is ${result}.\n`);
  }
  const candidateIds = [...found.keys()];
  const end = await ask<{ saved: Candidate[] }>('finish', { ...context, candidateIds });
  turn.say(end.error ?? `\nThe hosting’s list has ${end.saved.length} websites now.`);
}
