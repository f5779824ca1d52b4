/*
 * Ties a website's source folder to the one WordPress on this computer that holds it, and gives
 * that tie a hash by which it can be recognized later. A selection names a provider and a site;
 * the path of the WordPress comes from the source, and the provider's own record must agree with
 * it. Local is asked for its sites, while MAMP is judged by a marker file. Checking a saved
 * binding runs the whole search again and compares the hashes.
 */
import { createHash } from 'node:crypto';
import { realpath } from 'node:fs/promises';
import { homedir } from 'node:os';
import { join, relative } from 'node:path';
import { z } from 'zod';
import type { SetupAssessment } from '../../../shared/cloud/index.ts';
import { SafeToolError } from '../../base/errors/index.ts';
import {
  boundedJson,
  isLocalRouterUrl,
  type LocalWordPress,
  preparedFolder,
} from '../../local/app/index.ts';
import { wordPressAround } from '../../repositories/website-source/index.ts';

/**
 * For MAMP the id becomes a folder name in a path, so slashes and dots are not accepted: bakery_2
 * passes, ../bakery does not.
 */
const siteId = z.string().regex(/^[A-Za-z0-9_-]{1,200}$/);
/** Which website on this computer the agent has chosen. */
export const localSelection = z.discriminatedUnion('provider', [
  z.strictObject({ provider: z.literal('local'), siteId }),
  z.strictObject({ provider: z.literal('mamp'), siteId, url: z.url().max(2048) }),
]);
export type LocalSelection = z.infer<typeof localSelection>;
export type LocalBinding = NonNullable<SetupAssessment['localBinding']>;

/** A WordPress on this computer that holds the website's source. */
export interface ResolvedLocal {
  kind: 'skill';
  /** It is the app's own copy, which runs only while the app lets it. */
  managedRuntimeCandidate?: true;
  binding: LocalBinding;
  wordpressPath: string;
  sourcePath: string;
  checkedAt: string;
}

interface Sought {
  website: { id: string; url: string };
  source: { bound: boolean; path?: string; repository?: string };
  localWordPress: LocalWordPress;
  signal: AbortSignal;
}

/** Finds the chosen website, and refuses one that is not where the website's source lies. */
export async function resolveSkillLocal(
  selection: LocalSelection,
  { website, source, localWordPress, signal }: Sought,
): Promise<ResolvedLocal> {
  signal.throwIfAborted();
  if (!source.bound || !source.path || !source.repository) throw unbound();
  // Both this and the provider's folder are resolved through symbolic links before they are
  // compared, so two spellings of one place count as equal.
  const sourcePath = await realpath(source.path);
  const wordpressPath = await wordPressAround(sourcePath);
  if (!wordpressPath) throw unbound();
  const found =
    selection.provider === 'local'
      ? await siteInLocal(
          selection.siteId,
          wordpressPath,
          { website, localWordPress, signal },
          sourcePath,
        )
      : await siteInMamp(selection, wordpressPath, website.id);
  const url = new URL(found.url);
  if (url.protocol !== 'http:' || url.username || url.password || url.search || url.hash)
    throw new SafeToolError('Use the HTTP loopback address of the selected local website.');
  // The lookups above can take a while, so a check that was canceled meanwhile ends here without a
  // binding.
  signal.throwIfAborted();
  const { provider, siteId } = selection;
  // Order and content both count: changing either makes every saved binding fail its next check.
  // The source goes in relative to the WordPress, such as wp-content/themes/harbor. JSON keeps the
  // parts apart, so text cannot move from one to the next and give the same hash.
  const identity = [
    website.id,
    provider,
    siteId,
    url.href,
    wordpressPath,
    relative(wordpressPath, sourcePath),
    source.repository,
  ];
  const binding = createHash('sha256').update(JSON.stringify(identity)).digest('hex');
  return {
    kind: 'skill',
    ...(found.isManaged && { managedRuntimeCandidate: true }),
    binding: { provider, siteId, url: url.href, binding },
    wordpressPath,
    sourcePath,
    checkedAt: new Date().toISOString(),
  };
}

/** Finds the website of an earlier check again, and refuses when anything of it has changed. */
export async function resolveSavedLocal(saved: LocalBinding, sought: Sought) {
  // For Local the selection carries no address, so a site whose address has changed is still found
  // here and is refused only by the comparison of hashes.
  const found = await resolveSkillLocal(localSelection.parse(selectionOf(saved)), sought);
  if (found.binding.binding !== saved.binding)
    throw new SafeToolError(
      'The source or provider binding changed. Reconcile the existing site in its workflow setup.',
    );
  return found;
}

/**
 * The schemas are strict, so the hash, and for Local the address too, must be left out or parsing
 * would fail.
 */
const selectionOf = ({ provider, siteId, url }: LocalBinding) =>
  provider === 'mamp' ? { provider, siteId, url } : { provider, siteId };

interface Found {
  url: string;
  isManaged?: boolean;
}

async function siteInLocal(
  siteId: string,
  wordpressPath: string,
  { website, localWordPress, signal }: Omit<Sought, 'source'>,
  sourcePath: string,
): Promise<Found> {
  const { candidates, state, note } = await localWordPress.discover(website, signal, sourcePath);
  // Local has not said that the site is gone.
  if (state === 'not-running' || state === 'failed') throw new SafeToolError(note);
  const site = candidates.find(({ id }) => id === siteId);
  const folder = site && (await realpath(site.path));
  // The slash at the end stops a mere common beginning from matching: /sites/bakery does not hold
  // /sites/bakery2/app/public.
  if (!site || !wordpressPath.startsWith(`${folder}/`))
    throw new SafeToolError(
      'The selected Local site and the bound source belong to different locations. Inspect the provider inventory and source.',
    );
  if (!isLocalRouterUrl(new URL(site.url)))
    throw new SafeToolError(
      'Local returned an unsupported router address. Inspect this site’s provider configuration. The Local router uses HTTP on port 80 at the site root.',
    );
  return {
    url: site.url,
    isManaged: wordpressPath === preparedFolder(folder ?? ''),
  };
}

const mampMarker = z.object({
  websiteId: z.string(),
  provider: z.literal('mamp'),
  wordpressPath: z.string(),
  localUrl: z.url(),
});

async function siteInMamp(
  { siteId, url }: Extract<LocalSelection, { provider: 'mamp' }>,
  wordpressPath: string,
  websiteId: string,
): Promise<Found> {
  const file = join(homedir(), 'Brightfen/local', siteId, 'brightfen-site.json');
  // A marker that is missing, unreadable or of the wrong shape becomes undefined here, and then
  // fails the first comparison below.
  const marker = mampMarker.safeParse(await boundedJson(file, 65_536).catch(() => undefined)).data;
  const address = marker && new URL(marker.localUrl);
  if (
    marker?.websiteId !== websiteId ||
    (await realpath(marker.wordpressPath).catch(() => undefined)) !== wordpressPath ||
    address?.href !== new URL(url).href ||
    !['localhost', '127.0.0.1'].includes(address.hostname)
  )
    throw new SafeToolError(
      'The MAMP marker does not match this website, source and loopback URL.',
    );
  return { url: address.href };
}

/**
 * A function, so that each refusal gets a new error with its own stack.
 */
const unbound = () =>
  new SafeToolError('Find and bind the source inside the selected WordPress installation.');
