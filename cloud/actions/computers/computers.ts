import { sql } from 'kysely';
import type { z } from 'zod';
import {
  type AiLimits,
  type attemptRequests,
  type EndedAccounts,
  type KnownModels,
  modelKey,
} from '../../../shared/cloud/index.ts';
import type { AiSelection } from '../../../shared/runs/index.ts';
import type { Database } from '../../database/index.ts';

/** A computer is registered by asking for work. */
export async function noteComputer(
  database: Database,
  owner: { workspaceId: string; userId: string },
  {
    deviceId,
    deviceName,
    models,
    limits,
    modelLimits,
    ended,
    keepsCopies,
    appVersion,
  }: z.infer<typeof attemptRequests.claim.body>,
) {
  const seen = {
    name: deviceName,
    seen_at: new Date(),
    models: JSON.stringify(models),
    keeps_copies: keepsCopies,
    app_version: appVersion,
  };
  const held = { limits: { ...limits, ...modelLimits }, ended };
  await database
    .insertInto('runner_devices')
    .values({
      workspace_id: owner.workspaceId,
      user_id: owner.userId,
      device_id: deviceId,
      ...seen,
      limits: JSON.stringify(held.limits),
      ended: JSON.stringify(ended),
    })
    .onConflict((conflict) =>
      conflict
        .columns(['workspace_id', 'user_id', 'device_id'])
        .doUpdateSet({ ...seen, ...joined(held) }),
    )
    .execute();
}

/** An app that was started anew knows nothing of them yet. */
const joined = ({ limits = {}, ended = {} }: HeldAccounts) => ({
  limits: sql<string>`runner_devices.limits || ${JSON.stringify(limits)}::jsonb`,
  ended: sql<string>`runner_devices.ended || ${JSON.stringify(ended)}::jsonb`,
});
interface HeldAccounts {
  limits?: AiLimits;
  ended?: EndedAccounts;
}

/** In all workspaces: it is the same account. */
export const noteHeld = (
  database: Database,
  { user_id, device_id }: Pick<Computer, 'user_id' | 'device_id'>,
  held: HeldAccounts,
) =>
  database
    .updateTable('runner_devices')
    .set(joined(held))
    .where('user_id', '=', user_id)
    .where('device_id', '=', device_id)
    .execute();

/** A computer without a word for longer than this is taken to be off. */
const ONLINE = 120_000;

export interface Computer {
  user_id: string;
  device_id: string;
  name: string;
  seen_at: Date;
  models: KnownModels;
  limits: AiLimits;
  ended: EndedAccounts;
  keeps_copies: boolean;
  app_version: string | null;
}

/**
 * The computers that carry out work of the workspace. One that is busy with an Action asks for no other, so what it
 * tells of that Action counts as a sign of life.
 */
export const computersOf = (database: Database, workspaceId: string): Promise<Computer[]> =>
  database
    .selectFrom('runner_devices')
    .select(['user_id', 'device_id', 'name', 'models', 'limits', 'ended'])
    .select(['keeps_copies', 'app_version'])
    .select(({ fn, selectFrom }) =>
      fn<Date>('greatest', [
        'runner_devices.seen_at',
        selectFrom('task_attempts')
          .select(({ fn }) => fn.max('task_attempts.seen_at').as('seen_at'))
          .whereRef('task_attempts.user_id', '=', 'runner_devices.user_id')
          .whereRef('task_attempts.device_id', '=', 'runner_devices.device_id')
          .where('ended_at', 'is', null),
      ]).as('seen_at'),
    )
    .where('workspace_id', '=', workspaceId)
    .orderBy('name')
    .orderBy('device_id')
    .execute();

/** The computer’s AI tool is connected and offers the model, as far as the computer has told. */
export const hasModel = ({ models }: Computer, { provider, model }: AiSelection) =>
  models[provider]?.includes(model) ?? true;

/** Until when its AI account is at its limit, or the model is. */
export function limitOf({ limits }: Computer, selection: AiSelection, now = new Date()) {
  const [latest] = [limits[selection.provider], limits[modelKey(selection)]]
    .flatMap((until) => until ?? [])
    .sort((one, other) => Date.parse(other) - Date.parse(one));
  return latest && Date.parse(latest) > +now ? latest : undefined;
}

export const isOnline = ({ seen_at }: Computer, now: Date) => +now - +seen_at < ONLINE;
