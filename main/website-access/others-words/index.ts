import { othersWordsRequests } from '../../../shared/cloud/index.ts';
import { SafeToolError } from '../../base/errors/index.ts';
import { ask, type CloudCall } from '../../cloud/call/index.ts';
import { type ReadPlace, unreadWords } from '../../context/working-folder/index.ts';
import type { AskPerson } from '../neighbours/index.ts';

/**
 * Before an agent follows the documents and skills of a website, its person reads what has been written there by people who
 * may work on that website alone. Comes after these lie in the working folder: what is saved later isn't in it.
 */
export async function readOthersWords(api: CloudCall, place: ReadPlace, askPerson: AskPerson) {
  const words = await unreadWords(api, place);
  if (!words) return;
  const { id, writers, text, until } = words;
  await askPerson({ id, kind: 'words', name: writers.join(', ') }, text);
  const { orgId: org, siteId: site } = place;
  await ask(api, othersWordsRequests.read, { org, site, body: { until } });
}

/** The same of what already lies before an agent at work: unless its person reads it, the reply ends. */
export async function readOthersWordsThere(
  api: CloudCall,
  place: ReadPlace,
  askPerson: AskPerson,
  end: (message: string) => void,
) {
  await readOthersWords(api, place, askPerson).catch((error) => {
    if (error instanceof SafeToolError) end(error.message);
    throw error;
  });
}
