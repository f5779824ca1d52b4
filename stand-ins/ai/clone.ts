import { parsedJson } from '../../shared/parsed.ts';
import type { Turn } from './behaviour.ts';
import { quoted } from './on-server.ts';

/** What the app tells the agent of a conversation that clones a website. */
const ORDER = 'Use brightfen-clone-website-to-local for the requested local copy';

export const clonesWebsite = ({ instructions }: Turn) => instructions.includes(ORDER);

interface Status {
  state: string;
  checkpoints: Record<string, string>;
  verification: { state: string; reason?: string };
}
interface Guide {
  destination: { root: string };
  procedures: Record<string, string>;
  status: Status;
}
type Answer<Value> = Value & { error?: string };

/** Follows the procedures with their own commands, from the first part on that is not here yet. */
export async function cloneWebsite(turn: Turn) {
  const ask = async <Value>(operation: string, fields: object = {}) => {
    const { text } = await turn.callAppTool('trellane_site_clone', { operation, ...fields });
    return (parsedJson(text) ?? { error: text }) as Answer<Value>;
  };
  const guide = await ask<Guide>('guide');
  if (guide.error) return turn.say(guide.error);
  const { destination, procedures, status } = guide;
  if (status.state === 'verified') return turn.say('This website is copied and verified already.');
  const blocks = [...(procedures['transfer.md'] ?? '').matchAll(/```bash\n([\s\S]*?)```/g)];
  /** Runs the first commands of the procedure that name this. */
  async function outputOf(named: string): Promise<string | undefined> {
    const commands = blocks.map(([, text = '']) => text).find((text) => text.includes(named)) ?? '';
    const set = commands.replace(
      /^destination=.*$/m,
      () => `destination=${quoted(destination.root)}`,
    );
    const work = { kind: 'command', command: `bash -c ${quoted(set)}` } as const;
    return turn.step(work, false);
  }
  async function run(named: string, expected: string): Promise<boolean> {
    const output = await outputOf(named);
    if (output === expected) return true;
    turn.say(output === undefined ? 'You refused a command, so I stopped here.' : output);
    return false;
  }

  const [, look = ''] = /```bash\n([\s\S]*?)```/.exec(procedures['inspect.md'] ?? '') ?? [];
  const size = await turn.step({ kind: 'command', command: look }, false);
  const [, count, kilobytes] = /^files: *(\d+)\nkilobytes: *(\d+)/m.exec(size ?? '') ?? [];
  if (!count) {
    await ask('blocked', { category: 'hosting-access' });
    return turn.say(`The website’s server did not answer: ${size}`);
  }
  const expected = { fileCount: Number(count), fileBytes: Number(kilobytes) * 1024 };
  const room = await ask('checkpoint', { stage: 'source-verified', expected });
  if (room.error) return turn.say(room.error);

  const isOutdated = ['same-names', 'files-differ'].includes(status.verification.reason ?? '');
  if (isOutdated) {
    // What the website no longer has must not stay.
    const command = `find ${quoted(`${destination.root}/website`)} -mindepth 1 -delete`;
    await turn.step({ kind: 'command', command }, false);
  }
  if (isOutdated || !status.checkpoints['files-received']) {
    turn.say('I copy the website’s files. ');
    await ask('checkpoint', { stage: 'files-transferring', transfer: 'stream' });
    if (!(await run('clone-links', 'The links are listed.'))) return;
    if (!(await run('rsync', 'Ended with code 0.'))) return;
    // Where WordPress can't say what it has elsewhere, the copy goes on without that.
    await outputOf('clone-places');
    await ask('checkpoint', { stage: 'files-received' });
  }
  if (!(await run('clone-list', 'The list is complete.'))) return;
  if (!status.checkpoints['database-received']) {
    turn.say('I copy its database. ');
    await ask('checkpoint', { stage: 'database-transferring' });
    if (!(await run('clone-database', 'The database is here.'))) return;
    await ask('checkpoint', { stage: 'database-received' });
  }
  turn.say('The app checks the copy now. ');
  const verified = await ask<{ status: Status }>('verify');
  if (verified.error) return turn.say(verified.error);
  let now = verified.status;
  while (now.state === 'verifying') now = await ask<Status>('status');
  const { state, reason } = now.verification;
  turn.say(
    state === 'passed'
      ? `${count} files are here, and the database backup was restored.`
      : `The copy was not verified: ${reason}.`,
  );
}
