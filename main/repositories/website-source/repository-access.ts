/*
 * Finds out which repository belongs to a website by asking the cloud as the signed-in person, and
 * builds the addresses used for that. Answers are kept for each person and website until they are
 * too old, are asked for anew or are all forgotten. A failed request or a website without a
 * repository leaves nothing behind, so the next call asks again.
 */
import { z } from 'zod';
import { filled, websiteSourceRequests } from '../../../shared/cloud/index.ts';
import type { Session } from '../../account/session/index.ts';
import { WebsiteRepositoryRequired } from '../../base/errors/index.ts';
import type { CurrentRepository } from './bindings.ts';

const ACCESS_MILLISECONDS = 60_000;

export interface Site {
  orgId: string;
  siteId: string;
}

/** Which repository a website has, and through whom it is reached. */
export interface RepositoryAccess extends CurrentRepository {
  /** When the cloud said so. */
  at: number;
  /**
   * The session that asked; an update fetches through it.
   */
  person: Session;
  /**
   * Null where the cloud names none: an update then follows the branch the copy is on, or else
   * main.
   */
  branch: string | null;
}

const bindingAnswer = z.object({
  repository: z.string().nullish(),
  branch: z.string().nullish(),
  id: z.string().nullish(),
  address: z.string().nullish(),
});

export const endpointOf = ({ orgId, siteId }: Site) =>
  filled(websiteSourceRequests.binding, { org: orgId, site: siteId }).path;

/**
 * Saved with each binding and compared with it later, so a change to its form would make copies
 * that are already recorded look like those of another origin.
 */
export const remoteOf = (site: Site, { origin }: Session) =>
  new URL(`${endpointOf(site)}/git`, origin).href;

/** Where people reach a repository without Trellane. */
export const addressOf = ({
  address,
  repository,
}: Pick<CurrentRepository, 'address' | 'repository'>) =>
  address ?? `https://github.com/${repository}`;

export const readCloud = ({ api }: Session, path: string, signal?: AbortSignal) =>
  api(path, 'GET', undefined, undefined, signal);

/** Asks the cloud for websites' repositories, in the name of the signed-in person, and knows the answers for a minute. */
export function createRepositoryAccess(session: () => Session | undefined) {
  const known = new Map<string, RepositoryAccess>();
  // The user belongs to the key, so that nobody gets an answer that was given to someone else.
  const keyOf = ({ orgId, siteId }: Site, { userId }: Session) => `${userId}:${orgId}:${siteId}`;

  function signedIn(): Session {
    const person = session();
    if (!person) throw new Error('Sign in to Trellane first.');
    return person;
  }

  async function authorize(site: Site, signal?: AbortSignal): Promise<RepositoryAccess> {
    const person = signedIn();
    const key = keyOf(site, person);
    const recent = known.get(key);
    // An answer of 59,999 milliseconds is still used; at 60,000 the cloud is asked again.
    if (recent && Date.now() - recent.at < ACCESS_MILLISECONDS) return recent;
    const answer = await readCloud(person, endpointOf(site), signal);
    const { repository, branch, id, address } = bindingAnswer.parse(answer);
    // Thrown before anything is stored, so a repository connected a moment later is found at once.
    if (!repository) throw new WebsiteRepositoryRequired();
    const access = {
      at: Date.now(),
      person,
      repository,
      branch: branch ?? null,
      repositoryId: id ?? undefined,
      address: address ?? undefined,
    };
    known.set(key, access);
    return access;
  }

  return {
    signedIn,
    authorize,
    /** Asks the cloud, whatever it said before. */
    authorizeAnew(site: Site, person: Session, signal?: AbortSignal) {
      // Without this, authorize could give back the answer from before. Getting relies on a new
      // one after its checkout, to notice that the repository was changed meanwhile.
      known.delete(keyOf(site, person));
      return authorize(site, signal);
    },
    forget: () => known.clear(),
  };
}
