import { othersWordsRequests } from '../../../shared/cloud/index.ts';
import { CloudRequestError } from '../../base/errors/index.ts';
import { ask, type CloudCall } from '../../cloud/call/index.ts';
import type { AskPerson } from '../neighbours/index.ts';

/**
 * Before an agent follows the documents and skills of a website, its person reads what has been written there by people who
 * may work on that website alone. Comes after these lie in the working folder: what is saved later isn't in it.
 */
export async function readOthersWords(
  api: CloudCall,
  { orgId: org, siteId: site }: { orgId: string; siteId: string },
  askPerson: AskPerson,
) {
  const { words } = await ask(api, othersWordsRequests.unread, { org, site }).catch((error) => {
    // An older service keeps no such record.
    if (error instanceof CloudRequestError && error.status === 404) return { words: null };
    throw error;
  });
  if (!words) return;
  const { id, writers, text, until } = words;
  await askPerson({ id, kind: 'words', name: writers.join(', ') }, text);
  await ask(api, othersWordsRequests.read, { org, site, body: { until } });
}
