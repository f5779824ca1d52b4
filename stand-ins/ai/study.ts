import { createHash } from 'node:crypto';
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { parsedJson } from '../../shared/parsed.ts';
import type { Turn } from './behaviour.ts';
import { onServer } from './on-server.ts';

/** What the app asks for when it begins, continues or updates a Study. */
const TASKS = [
  'Study this website, starting with Basic coverage.',
  'Continue this website’s Study and deepen any completed Basic coverage.',
  'Update this website’s documentation.',
];
export const asksForStudy = (message: string) => TASKS.includes(message);

interface Progress {
  error?: string;
  phase: string;
  documents: { path: string; level: number }[];
  next: string;
}

const SEEN = {
  WordPress: 'wp core version',
  theme: 'wp theme list --field=name',
  plugins: 'wp plugin list --field=name',
};

/** Looks at the server, writes down what it saw, and leaves the rest as unknown as it is. */
export async function studyWebsite(turn: Turn, message: string) {
  const ask = async (name: string, fields: object): Promise<Progress> => {
    const { text } = await turn.callAppTool(`trellane_study_${name}`, fields);
    return (parsedJson(text) ?? { error: text }) as Progress;
  };
  const read = () => ask('progress', { update: message === TASKS[2] });
  let progress = await read();
  if (progress.error) return turn.say(progress.error);

  const seen: string[] = [];
  for (const [what, command] of Object.entries(SEEN)) {
    const answer = await onServer(turn, `${command} && echo yes`);
    const [, found] = /^([\s\S]*)\nyes$/.exec(answer?.trim() ?? '') ?? [];
    seen.push(`${what}: ${found?.trim().replace(/\s+/g, ', ') ?? 'Unknown'}`);
  }
  const write = async (path: string, depth: string) => {
    const file = join('.trellane/context', path);
    const line = `\nSeen on ${new Date().toISOString()} (${depth}): ${seen.join('; ')}. The rest is unknown.`;
    await turn.step({ kind: 'edit', file, line }, false);
    return createHash('sha256')
      .update(readFileSync(join(turn.folder, file)))
      .digest('hex');
  };

  if (progress.phase === 'basic') {
    const documents = progress.documents.map(({ path }) => path);
    for (const path of documents) await write(path, 'basic');
    const { error } = await ask('record', { depth: 'basic', documents });
    if (error) return turn.say(error);
    turn.say(`Basic covers ${documents.length} documents: ${seen.join('; ')}.\n`);
    progress = await read();
  }
  if (progress.next.includes('End your reply here')) return turn.say(`\n${progress.next}`);
  if (progress.next.startsWith('Make the two checks')) turn.say(await checkWriting(turn));
  for (const { path, level } of progress.documents) {
    if (level === 100 && message !== TASKS[2]) continue;
    const hash = await write(path, 'full');
    const reviewed = [{ path, hash }];
    const { error } = await ask('record', { depth: 'full', documents: [path], reviewed });
    if (error) return turn.say(error);
  }
  turn.say(`\n${(await read()).next}`);
}

/** One draft and one file on the live website, both removed again. */
async function checkWriting(turn: Turn) {
  const draft = await onServer(
    turn,
    'id=$(wp post create --post_title=Check --post_status=draft --porcelain) && wp post delete "$id" --force',
  );
  const file = await onServer(
    turn,
    'f=wp-content/trellane-check.txt; echo check > $f && rm $f && echo "A file was written and removed."',
  );
  return `${draft?.trim()} ${file?.trim()}\n`;
}
