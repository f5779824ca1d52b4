import { mkdir, readdir, readFile, rm } from 'node:fs/promises';
import { join } from 'node:path';
import { z } from 'zod';
import { attemptRequests, type InputOf } from '../../../shared/cloud/index.ts';
import { parsedJson } from '../../../shared/parsed.ts';
import { atomicFile } from '../../base/files/index.ts';
import { type CloudCall, tell } from '../../cloud/call/index.ts';
import { LONG_REQUEST } from './attempt.ts';

/** What an attempt hands over at its end. */
export type Result =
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
export const deliver = (api: CloudCall, { kind, input }: Result): Promise<void> =>
  kind === 'report'
    ? tell(api, attemptRequests.report, input)
    : tell(api, attemptRequests.deliverPrepared, input, { timeout: LONG_REQUEST });

/** Keeps finished work on this computer until the cloud has it. Answers how to forget it. */
export async function keepResult(root: string, result: Result): Promise<() => Promise<void>> {
  const file = join(folderIn(root), `${result.input.body.attempt}.json`);
  await mkdir(folderIn(root), { recursive: true, mode: 0o700 });
  await atomicFile(file, JSON.stringify({ until: Date.now() + LASTS, result }));
  return () => rm(file, { force: true });
}

/** Hands over what the app was ended with. Comes before the next question for work, which gives up all that went before. */
export async function deliverKept(root: string, api: CloudCall) {
  for (const name of await readdir(folderIn(root)).catch(() => [])) {
    const file = join(folderIn(root), name);
    const kept = keptResult.safeParse(parsedJson(await readFile(file, 'utf8'))).data;
    const isTaken =
      kept &&
      (await deliver(api, kept.result).then(
        () => true,
        () => false,
      ));
    if (isTaken || !kept || kept.until < Date.now()) await rm(file, { force: true });
  }
}
