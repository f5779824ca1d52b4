import { join } from 'node:path';
import { z } from 'zod';
import { hasCode } from '../../base/errors/index.ts';
import { boundedJson, type LocalPreparationRequest } from '../app/index.ts';
import { databasePlaces, readDatabaseIntent } from './database-records.ts';

const filesIntent = z.looseObject({ jobId: z.string() });

/**
 * The request with the backup that the preparation has begun with: its files and its database have to come from the
 * same one, also after a newer backup was made. A preparation that has not begun takes the newest.
 */
export async function withBegunCopy(
  records: string,
  request: LocalPreparationRequest,
): Promise<LocalPreparationRequest> {
  const { copy: newest, earlierCopy } = request;
  if (!earlierCopy) return request;
  const begun = (await filesFrom(records)) ?? (await databaseFrom(records));
  if (begun === undefined || begun === newest?.jobId) return request;
  const copy = await earlierCopy(begun);
  return copy ? { ...request, copy } : request;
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
