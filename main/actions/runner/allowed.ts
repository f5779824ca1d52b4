import { mkdir, readFile } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { z } from 'zod';
import { beginningOf } from '../../../shared/excerpt.ts';
import { hashOf } from '../../../shared/hash.ts';
import { parsedJson } from '../../../shared/parsed.ts';
import { type AskedPermission, askedPermission } from '../../../shared/runs/index.ts';
import type { InteractionOptions } from '../../ai/providers/index.ts';
import { atomicFile, exclusiveQueue } from '../../base/files/index.ts';
import type { ClaimedTask } from './attempt.ts';

const kept = z.object({
  userId: z.string(),
  /** The words in which the Action was ordered. */
  order: z.string(),
  allowed: z.array(z.string()),
  ran: z.array(z.string()),
});

const MOST_RAN = 50;
const LONGEST = 2000;

export interface Allowed extends NonNullable<InteractionOptions['allowed']> {
  /** What it was used for since the Action's work was last done. An agent that begins anew has to know. */
  readonly ran: readonly string[];
  workIsDone(): Promise<void>;
}

/**
 * What somebody has allowed for an Action on this computer. It holds in all later attempts at the same order: for a website
 * or a server whatever is done there, for anything else word for word, and once in each attempt.
 */
export async function allowedFor(
  root: string,
  userId: string,
  { id, title, details, acceptance, risks, question }: ClaimedTask,
): Promise<Allowed> {
  const file = join(root, 'task-allowed', `${id}.json`);
  const order = hashOf(JSON.stringify([title, details, acceptance, risks]));
  const known = kept.safeParse(parsedJson(await readFile(file, 'utf8').catch(() => ''))).data;
  const isSame = known?.userId === userId && known.order === order;
  const { allowed, ran } = isSame ? known : { allowed: [] as string[], ran: [] as string[] };

  const inTurn = exclusiveQueue();
  const save = () =>
    inTurn(async () => {
      await mkdir(dirname(file), { recursive: true, mode: 0o700 });
      await atomicFile(file, JSON.stringify({ userId, order, allowed, ran }));
      // Else people are asked once more.
    }).catch(() => {});

  /** Commands may name the attempt's own folder. */
  const ownFolder = new RegExp(`(?<=${id}[\\\\/]+)[\\w.-]+`, 'g');
  const keysOf = (permission: AskedPermission) => {
    const { kind, live, ids = [] } = permission;
    if (isPlace(permission)) return ids.map((id) => JSON.stringify([kind, id, live]));
    return [hashOf(JSON.stringify(askedPermission.parse(permission)).replace(ownFolder, ''))];
  };
  const use = ({ subject }: AskedPermission) => {
    ran.push(beginningOf(subject.map(({ text }) => text).join('\n'), LONGEST));
    ran.splice(0, ran.length - MOST_RAN);
    return save();
  };

  // On the Action's page, since an attempt had ended with the question.
  if (question?.isAllowed && question.permission) {
    allowed.push(...keysOf(question.permission));
    await save();
  }
  const left = [...allowed];
  return {
    ran,
    async holds(permission) {
      const keys = keysOf(permission);
      if (!keys.every((key) => left.includes(key))) return false;
      if (!isPlace(permission)) for (const key of keys) left.splice(left.indexOf(key), 1);
      await use(permission);
      return true;
    },
    async keep(permission) {
      const keys = keysOf(permission);
      allowed.push(...keys);
      if (isPlace(permission)) left.push(...keys);
      await use(permission);
    },
    async workIsDone() {
      if (ran.splice(0).length) await save();
    },
  };
}

const isPlace = ({ kind, ids }: AskedPermission) =>
  ids !== undefined && (kind === 'website' || kind === 'server');
