import { mkdir, readFile, rm, writeFile } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { z } from 'zod';
import { parsedJson } from '../../shared/parsed.ts';
import type { Turn } from './behaviour.ts';
import { documentAt } from './documents.ts';
import { onServer } from './on-server.ts';

const reviewedSource = z.object({
  revision: z.string(),
  files: z.array(z.object({ path: z.string(), content: z.string() })),
  removed: z.array(z.string()).default([]),
});
type ReviewedSource = z.infer<typeof reviewedSource>;

export async function reviewedIn(folder: string): Promise<ReviewedSource | undefined> {
  const text = await readFile(join(folder, 'reviewed-source.json'), 'utf8').catch(() => '');
  return reviewedSource.safeParse(parsedJson(text)).data;
}

/** What a command is told to have said that said nothing. */
const DONE = 'Ended with code 0.';
const REFUSED = 'You refused the command.';
const UNDELIVERED =
  'The files could not be put on the website. When that is mended, order it again: `#deploy` and the folder.';

/** Puts the files on the website, and the former ones back where its pages fail since. Answers what is to be asked then. */
export async function deliver(turn: Turn, reviewed: ReviewedSource, target: string) {
  const { files, removed, revision } = reviewed;
  const paths = [...files.map(({ path }) => path), ...removed];
  const former = `"$HOME/.former-${revision.slice(0, 10)}"`;
  const place = `cd -- ${quoted(target || '.')}`;

  const before = await look(turn);
  const kept = await onServer(
    turn,
    `mkdir -p ${quoted(target || '.')} && ${place} && ${keep(paths, former)}`,
  );
  const output = kept === DONE ? await bring(turn, reviewed, place) : kept;
  if (output !== DONE) {
    turn.say(`The files are not on the website. ${output ?? REFUSED}\n`);
    return UNDELIVERED;
  }
  // What nobody could see before says nothing afterwards.
  const [, broken] =
    (before.includes('works ') && /^BROKEN (.*)$/m.exec(await look(turn, before))) || [];
  if (!broken) {
    turn.say(`Put ${files.length} files of commit ${revision.slice(0, 10)} on the website.\n`);
    return;
  }
  await onServer(turn, `${place} && rm -f -- ${paths.map(quoted).join(' ')} && tar -xmf ${former}`);
  turn.say(
    `The website was broken, so it has its former files again.\n${await look(turn, before)}\n`,
  );
  return `With the files of this Action the website was broken, so I have put the former ones back. What is missing? ${broken}`;
}

const quoted = (text: string) => `'${text.replaceAll("'", `'\\''`)}'`;

/** Copies those of the files that are there. */
const keep = (paths: readonly string[], former: string) =>
  `for file in ${paths.map(quoted).join(' ')}; do [ ! -f "$file" ] || printf '%s\\n' "$file"; done | (umask 077 && tar -cf ${former} -T -)`;

async function bring(turn: Turn, { files, removed }: ReviewedSource, place: string) {
  const folder = join(turn.folder, '.trellane/to-deploy');
  await mkdir(folder, { recursive: true });
  for (const { path, content } of files) {
    await mkdir(dirname(join(folder, path)), { recursive: true });
    await writeFile(join(folder, path), content);
  }
  const unpack = quoted(
    [place, 'tar -xf -', `rm -f -- ${removed.map(quoted).join(' ')}`].join(' && '),
  );
  const command = `tar -C .trellane/to-deploy -cf - . | ssh -F .trellane/ssh-config trellane-site -- ${unpack}`;
  const output = await turn.step({ kind: 'command', command }, false);
  await rm(folder, { recursive: true });
  return output;
}

/** How visitors find the website, by the commands for that. */
async function look(turn: Turn, before = ''): Promise<string> {
  const guide = documentAt(turn, 'system-skills/brightfen-project/visitors.md');
  const [, commands] =
    (guide && /^```bash\n([\s\S]*?)^```/m.exec(await readFile(guide, 'utf8'))) || [];
  if (!commands) throw new Error('The app has not said how to see what visitors see.');
  const seen = before.match(/^\S+ https?:\S+$/gm)?.join('\n') ?? '';
  return (
    (await onServer(
      turn,
      commands.replace(/^before=.*$/m, () => `before="${seen}"`),
    )) ?? REFUSED
  );
}
