import type { HostingProvider } from '../../../shared/hosting-providers.ts';
import { newSshKeyPair } from '../../../shared/ssh-key-pair.ts';
import { WORKING_KEYS } from '../../base/records.ts';
import { Refusal } from '../../http/refusal.ts';
import type { Services } from '../../http/route.ts';
import { commandsOn, NothingStarted } from '../../website-server/index.ts';
import { takenBy, websitesIn } from '../taken-folder.ts';
import {
  failed,
  isDown,
  keep,
  letIn,
  lookAround,
  mayWrite,
  type Problem,
  problemOf,
  type SiteLogin,
  type SitePlace,
  takeBack,
} from './on-server.ts';
import { inItsTurn, type KeyOutcome, told } from './outcome.ts';
import { loginName, placeOf } from './place.ts';
import { type SavedKey, savedKey, saveKey } from './saved.ts';
import { closeOrUndo, leaveKey, undo } from './withdrawal.ts';

export { judgeAnew, lookAgain, lookAtDoubted, reachOfKey, reasonOfKey } from './look-again.ts';
export { lookAround } from './on-server.ts';
export { soon } from './outcome.ts';
export { placeOf } from './place.ts';
export { withdrawKeys } from './withdrawal.ts';

/** The kinds of hosting on which a login of a website's own has proved itself. */
export const KEY_PROVIDERS: readonly HostingProvider[] = ['manual', 'hetzner'];

const TAKEN_BACK = 'What was placed on the server has been taken back.';
const STAYS =
  'The website works by this login, so it stays. Only another one that works takes its place.';

/** Gives a website a login of its own, or checks the one it has. One that reaches more lets in nobody who has it alone. */
export const checkKey = (services: Services, siteId: string) =>
  inItsTurn(services.database, siteId, () => checked(services, siteId));

async function checked(services: Services, siteId: string): Promise<KeyOutcome> {
  const place = await placeOf(services, siteId);
  const key = await prepared(services, siteId, place);
  if (!('login' in key)) return key;
  const { login, state } = key;
  try {
    const isGood = state === 'verified' && !(await problemOf(services, place, login));
    const problem = isGood ? undefined : await letInAndProve(services, place, login);
    if (problem && state === 'verified' && (await isBlameless(services, place, problem))) {
      await keep(services, place, login);
      return problem;
    }
    if (problem) return await closeOrUndo(services, siteId, place, key, problem);
    await saveKey(services, siteId, place, { state: 'verified', login });
    return { state: 'verified' };
  } catch (error) {
    // It has moved: what its former server has of it is taken back.
    if (error instanceof Refusal) await takeBack(services, place, login);
    if (error instanceof Refusal) throw error;
    console.error(`The check of ${place.address}’s own login did not end as it should.`, error);
    return closeOrUndo(
      services,
      siteId,
      place,
      key,
      failed('The check was interrupted. Try it again.'),
    );
  }
}

/** A login that has proved itself is not to blame for a website that is down. */
const isBlameless = async (services: Services, place: SitePlace, { state }: Problem) =>
  state === 'failed' && (await isDown(services, place));

async function letInAndProve(services: Services, place: SitePlace, login: SiteLogin) {
  const refused = await letIn(services, place, login);
  const problem = refused ? failed(refused) : await problemOf(services, place, login);
  if (!problem) await keep(services, place, login);
  return problem;
}

/** Finds out whether the website can have a login of its own, and makes the key for it. The server stays as it is. */
async function prepared(
  services: Services,
  siteId: string,
  place: SitePlace,
): Promise<Problem | (SavedKey & { login: SiteLogin })> {
  const known = await savedKey(services, siteId);
  const { isRoot, problem: seen } = await lookAround(services, place).catch(refusedBy);
  const problem = seen ?? (known?.login ? undefined : await takenFolder(services, siteId, place));
  // In the middle of an update, say, nothing can be seen: that is no reason to take back a login that works.
  if (problem?.state === 'failed' && known?.login && WORKING_KEYS.includes(known.state))
    throw new Refusal(409, problem.reason);
  if (problem && known?.login)
    return closeOrUndo(services, siteId, place, { ...known, login: known.login }, problem);
  if (problem) {
    await saveKey(services, siteId, place, problem);
    return problem;
  }
  if (known?.login) return { ...known, login: known.login };
  const key = newSshKeyPair(`trellane-site:${siteId}`);
  const login = {
    username: isRoot ? loginName(place.address) : place.signIn.username,
    publicKey: key.public,
    privateKey: key.private,
  };
  return { ...(await saveKey(services, siteId, place, { state: 'checking', login })), login };
}

/** Whoever writes in the folder can have it lead to another website’s, whose login would then be this one’s. */
async function takenFolder(
  services: Services,
  siteId: string,
  { signIn, folder: sitePath, php, workspaceId }: SitePlace,
): Promise<Problem | undefined> {
  const phpBinary = php || 'php';
  const inFolder = await websitesIn(services, signIn, { workspaceId, sitePath, phpBinary });
  const reason = takenBy(inFolder, siteId);
  return reason ? { state: 'not-isolated', reason } : undefined;
}

function refusedBy(error: unknown): never {
  throw error instanceof NothingStarted ? new Refusal(409, error.message) : error;
}

/** For an agent, which sets the login up itself. */
export async function prepareKey(services: Services, siteId: string) {
  const key = await prepared(services, siteId, await placeOf(services, siteId));
  if (!('login' in key)) return told(key);
  const { state, revision: keyRevision, login } = key;
  return { state, keyRevision, username: login.username, publicKey: login.publicKey };
}

/** Judges a login that an agent has set up with the prepared key. */
export async function verifyKey(
  services: Services,
  siteId: string,
  asked: { keyRevision: number; username: string; removeLine: boolean },
): Promise<KeyOutcome> {
  const place = await placeOf(services, siteId);
  const known = await savedKey(services, siteId);
  if (!known?.login || known.revision !== asked.keyRevision)
    throw new Refusal(409, 'This key was replaced. Prepare it again and place the new one.');
  const own = [place.signIn.username, loginName(place.address)];
  if (asked.username.startsWith('trellane-') && !own.includes(asked.username))
    throw new Refusal(409, 'This login belongs to another website.');
  const login = { ...known.login, username: asked.username };
  const works = WORKING_KEYS.includes(known.state);
  const isOther = known.login.username !== login.username;
  if (asked.removeLine && works) {
    if (!isOther) throw new Refusal(409, STAYS);
    return failed((await takeBack(services, place, login)) ?? TAKEN_BACK);
  }
  if (asked.removeLine) return undo(services, siteId, place, login, failed(TAKEN_BACK));
  const problem = await problemOf(services, place, login).catch(refusedBy);
  if (problem && works)
    return told(
      isOther || (await isBlameless(services, place, problem))
        ? problem
        : await closeOrUndo(services, siteId, place, { ...known, login }, problem),
    );
  if (!problem) await keep(services, place, login);
  await saveKey(services, siteId, place, { state: 'verified', ...problem, login }).catch(
    async (error) => {
      await takeBack(services, place, login);
      throw error;
    },
  );
  return told(problem ?? { state: 'verified' });
}

const NOT_THERE = 'The website’s own login does not open its new folder.';

/**
 * A person has led the website to another folder of its server. Its login is in doubt since. Where it can't work there it is
 * given up; else, also where the server doesn't let it in now, the next look says what else it opens.
 */
export const followFolder = (services: Services, siteId: string, withdraw: () => void) =>
  inItsTurn(services.database, siteId, async () => {
    const login = (await savedKey(services, siteId))?.login;
    if (login && (await mayWrite(services, await placeOf(services, siteId), login)))
      return { state: 'checking' };
    await services.database.deleteFrom('website_keys').where('site_id', '=', siteId).execute();
    withdraw();
    // Nobody has lost one that there was not.
    return login ? failed(NOT_THERE) : { state: 'checking' };
  });

/** For a website that leaves its place: its former server is tidied in the background, once nothing runs there. */
export async function keyToWithdraw(services: Services, siteId: string): Promise<() => void> {
  const login = (await savedKey(services, siteId))?.login;
  if (!login) return () => {};
  const place = await placeOf(services, siteId, { evenDisabled: true }).catch(() => undefined);
  if (!place) {
    // Its record may be gone by then.
    const { url } = await services.database
      .selectFrom('websites')
      .select('url')
      .where('id', '=', siteId)
      .executeTakeFirstOrThrow();
    return () =>
      console.error(
        `The server of ${url} lets nobody in who could remove its key for ${login.username}: ${login.publicKey}`,
      );
  }
  const running = await commandsOn(services.database, siteId);
  return () =>
    void leaveKey(services, { place, login }, running).catch((error) =>
      console.error(`The own key of ${place.address} could not be taken from its server:`, error),
    );
}
