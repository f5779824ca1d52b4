import { join } from 'node:path';
import { z } from 'zod';
import { hasCode } from '../../base/errors/index.ts';
import { boundedJson, LocalPreparationError } from '../app/index.ts';
import { databasePlaces, readDatabaseIntent } from './database-records.ts';
import type { PreparationStep } from './step.ts';

const filesIntent = z.looseObject({ jobId: z.string() });

/**
 * A step with the backup that the preparation has begun with: its files and its database have to come from the same one,
 * also after a newer backup was made. A preparation that has not begun takes the newest.
 */
export async function withBegunCopy<Step extends PreparationStep>(step: Step): Promise<Step> {
  const { records, request, signal } = step;
  const { copy: newest, earlierCopy } = request;
  if (!earlierCopy) return step;
  const begun = (await filesFrom(records)) ?? (await databaseFrom(records));
  if (begun === undefined || begun === newest?.jobId) return step;
  const copy = await earlierCopy(begun).catch(() => {
    signal.throwIfAborted();
    throw new LocalPreparationError(
      'The backup with which this copy was begun is damaged. Everything was preserved. A copy that has its configuration goes on with local-start. Any other needs a new workflow setup, in which the person can have another copy made.',
    );
  });
  return copy ? { ...step, request: { ...request, copy } } : step;
}

const filesFrom = async (records: string) =>
  boundedJson(join(records, 'files/intent.json'), 16_384).then(
    (saved) => filesIntent.parse(saved).jobId,
    unlessMissing,
  );

const databaseFrom = async (records: string) =>
  readDatabaseIntent(databasePlaces(records)).then(({ identity }) => identity.jobId, unlessMissing);

function unlessMissing(error: unknown): undefined {
  if (!hasCode(error, 'ENOENT')) throw error;
}
