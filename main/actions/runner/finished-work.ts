import { mkdir, readdir, readFile, rm } from 'node:fs/promises';
import { join } from 'node:path';
import { z } from 'zod';
import { attemptRequests, type InputOf } from '../../../shared/cloud/index.ts';
import { parsedJson } from '../../../shared/parsed.ts';
import { isFinalRefusal } from '../../base/errors/index.ts';
import { atomicFile } from '../../base/files/index.ts';
import { type CloudCall, tell } from '../../cloud/call/index.ts';
import { LONG_REQUEST } from './attempt.ts';

/** What an attempt hands over at its end. */
type Result =
  | { kind: 'report'; input: InputOf<typeof attemptRequests.report> }
  | { kind: 'prepared'; input: InputOf<typeof attemptRequests.deliverPrepared> };

const keptResult = z.object({
  /** Later the cloud has given the attempt up. */
  until: z.number(),
  result: z.custom<Result>((value) => ['report', 'prepared'].includes(Object(value).kind)),
});
const LASTS = 15 * 60_000;

const folderIn = (root: string) => join(root, 'task-results');

/** The second time it changes nothing. */
const deliver = (api: CloudCall, { kind, input }: Result, timeout = LONG_REQUEST): Promise<void> =>
  kind === 'report'
    ? tell(api, attemptRequests.report, input, { timeout })
    : tell(api, attemptRequests.deliverPrepared, input, { timeout });

export type FinishedWork = ReturnType<typeof createFinishedWork>;

/**
 * What an attempt has finished lies on this computer until the cloud has it. It counts as done from then on, whatever
 * becomes of the app or of the way to the cloud.
 */
export function createFinishedWork(root: string) {
  let kept: Result | undefined;
  const fileOf = ({ input }: Result) => join(folderIn(root), `${input.body.attempt}.json`);

  async function forget() {
    if (kept) await rm(fileOf(kept), { force: true });
    kept = undefined;
  }

  return {
    isKept: () => kept !== undefined,
    async keep(result: Result) {
      await mkdir(folderIn(root), { recursive: true, mode: 0o700 });
      await atomicFile(fileOf(result), JSON.stringify({ until: Date.now() + LASTS, result }));
      kept = result;
    },
    /** There is more to do. */
    forget,
    /** In so many milliseconds, if need be. */
    async handOver(api: CloudCall, limit?: number) {
      if (!kept) return;
      await deliver(api, kept, limit).catch(async (error) => {
        if (isFinalRefusal(error)) await forget();
        throw error;
      });
      await forget();
    },
  };
}

/** Hands over what the app was ended with. Comes before the next question for work, which gives up all that went before. */
export async function handOverKept(root: string, api: CloudCall) {
  for (const name of await readdir(folderIn(root)).catch(() => [])) {
    const file = join(folderIn(root), name);
    const kept = keptResult.safeParse(parsedJson(await readFile(file, 'utf8'))).data;
    const isSettled = kept && (await settled(api, kept.result));
    if (isSettled || !kept || kept.until < Date.now()) await rm(file, { force: true });
  }
}

/** Whether the cloud has taken it, or has refused it for good. Then the Action says why. */
const settled = (api: CloudCall, result: Result): Promise<boolean> =>
  deliver(api, result).then(
    () => true,
    async (error) => {
      if (!isFinalRefusal(error)) return false;
      const { org, task, body } = result.input;
      const failure = { attempt: body.attempt, error: error.message, canceled: false };
      await tell(api, attemptRequests.fail, { org, task, body: failure }).catch(() => {});
      return true;
    },
  );
