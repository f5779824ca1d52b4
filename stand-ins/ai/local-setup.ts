import { setTimeout as pause } from 'node:timers/promises';
import type { Turn } from './behaviour.ts';
import { onServer } from './on-server.ts';
import { readPrompt } from './prompt.ts';

interface Step {
  error?: string;
  state?: 'created' | 'pending' | 'attention' | 'not-created';
  note?: string;
  site?: { id: string; path: string; url: string };
  source?: { path: string };
  localRuntime?: { url: string };
}
interface Candidate {
  id: string;
  path: string;
  url: string;
  match: string;
}
interface Backup {
  error?: string;
  backupReady?: boolean;
  job?: { state: string } | null;
}

/** The local website that the setup has in the end, or why there is none yet. */
export interface LocalWebsite {
  site?: { id: string; path: string; url: string };
  problem?: string;
}

interface Setup {
  guide: string;
  website: { id: string };
  /** What Local has already. */
  found: { candidates?: Candidate[]; note?: string };
  ask<Value>(operation: string, fields?: object): Promise<Value>;
}

const PATIENCE = 120;
/** Takes the place of a step that can't be done again. */
const MENDS: Record<string, string> = { 'local-retry-database': 'local-prepare-database' };
const COPY = /[a-z0-9-]+-trellane-[0-9a-f]{12}/g;
/** As the question names them, with their names in Local behind. */
const REUSABLE = /[a-z0-9-]+-trellane-[0-9a-f]{12}(?= \(Local name (?![^)]*not to be reused))/g;

/** Goes through the steps of the guide, and does what the notes of the answers say. */
export async function prepareLocalWebsite(turn: Turn, setup: Setup): Promise<LocalWebsite> {
  const { ask, guide, website } = setup;
  const { candidates = [], note } = setup.found;
  const own = candidates.find(({ match, path }) => match === 'source' && !path.match(COPY));
  if (own) return { site: own };

  const steps = stepsOf(guide);
  if (!steps.length) return { problem: note ?? 'The guide names no steps for Local.' };
  const mended = new Set<string>();
  let site: Step['site'];
  for (let next = steps[0]; next; ) {
    const step: string = next;
    next = steps[steps.indexOf(MENDS[step] ?? step) + 1];
    if (step === 'backup') {
      const problem = await backUp(ask);
      if (problem) return { problem };
      continue;
    }
    let answer = await ask<Step>(step, await fieldsOf(turn, step, website.id));
    for (let tries = 0; answer.state === 'pending' && tries < PATIENCE; tries++) {
      await pause(1000);
      answer = await ask<Step>('local-status');
    }
    site = answer.site ?? site;
    if (answer.state !== 'created') {
      const said = answer.error ?? answer.note ?? 'Local did not answer.';
      if (said.match(COPY) && said.includes('Ask the person')) {
        const copies = said.match(REUSABLE)?.slice(0, 3) ?? [];
        const answers = copies.length ? [...copies, 'new'] : ['new', 'Not now'];
        await turn.callAppTool('trellane_ask', { question: 'Which local copy?', answers });
        return { problem: 'I wait for your choice of the local copy.' };
      }
      next = said.match(/\blocal-[a-z]+(?:-[a-z]+)*/g)?.find((name) => !mended.has(name));
      if (!next) return { problem: said };
      mended.add(next);
      await pause(1000);
      continue;
    }
    if (step === 'local-place-source' && answer.source) {
      const bound = await ask<{ error?: string }>('bind-source', { path: answer.source.path });
      if (bound.error) return { problem: bound.error };
    }
  }
  if (!site) return { problem: 'Local has no website of this setup.' };
  const marker = JSON.stringify({ websiteId: website.id });
  const file = `${site.path}/brightfen-site.json`.replaceAll("'", `'\\''`);
  await turn.step({ kind: 'command', command: `printf '%s' '${marker}' > '${file}'` }, false);
  return { site };
}

/** The numbered steps that begin with an operation in quotes. */
const stepsOf = (guide: string) =>
  [...guide.matchAll(/^\d+\. "(backup|local-[a-z-]+)"/gm)].map(([, name = '']) => name);

async function fieldsOf(turn: Turn, step: string, siteId: string): Promise<object> {
  const { message, workspaceId } = readPrompt(turn.prompt);
  if (step === 'local-create') {
    const [localCopy] = message.match(/^(?:new|\S+-trellane-\S+)$/) ?? [];
    return localCopy ? { localCopy } : {};
  }
  if (step !== 'local-place-source') return {};
  await turn.callAppTool('trellane_github', { operation: 'checkout', workspaceId, siteId });
  return { theme: (await onServer(turn, 'wp option get stylesheet'))?.trim() };
}

async function backUp(ask: Setup['ask']): Promise<string | undefined> {
  let action = 'status';
  for (let tries = 0; tries < PATIENCE; tries++) {
    const { backupReady, error, job } = await ask<Backup>('backup', { action });
    if (error) return error;
    if (backupReady) return undefined;
    if (job?.state === 'interrupted' && action === 'resume') break;
    action = job?.state === 'interrupted' ? 'resume' : job ? 'status' : 'start';
    await pause(1000);
  }
  return 'The backup of the live website was not finished.';
}
