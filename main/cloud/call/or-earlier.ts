import { UNKNOWN_REQUEST } from '../../../shared/cloud/index.ts';
import { CloudRequestError } from '../../base/errors/index.ts';

/** Sends a request that an older service lacks, and to such a one what it has in its place. */
export async function orEarlier<Answer>(
  send: () => Promise<Answer>,
  earlier: () => Promise<Answer>,
): Promise<Answer> {
  try {
    return await send();
  } catch (error) {
    if (error instanceof CloudRequestError && error.code === UNKNOWN_REQUEST) return earlier();
    throw error;
  }
}
