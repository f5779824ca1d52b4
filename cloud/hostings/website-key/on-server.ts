import { bundle } from '../../../content/index.ts';
import type { Services } from '../../http/route.ts';
import {
  LOGIN_NOT_LET_IN,
  NothingStarted,
  quoted,
  reasonIn,
  type ServerPlace,
  type ServerSignIn,
  type ShortCommand,
} from '../../website-server/index.ts';
import { lookToConnect } from '../explorations/index.ts';

/** A login with the key that lets the service in as it. */
export interface SiteLogin {
  username: string;
  publicKey: string;
  privateKey: string;
}

/** A website's place on the server of its hosting, and the folders of its neighbours as far as they are known. */
export interface SitePlace extends ServerPlace {
  workspaceId: string;
  /** Of the website, as visitors reach it. */
  address: string;
  /** Another one once the website has moved. */
  revision: number | null;
  /** When its login is to be looked at again, where that is in doubt. */
  lookAgainAt: Date | null;
  neighbours: readonly string[];
  /** The folder of its own staging website, which is no neighbour. */
  staging: string | undefined;
}

const SHARED = 'This website shares its server account with others.';
const READS_OTHERS = 'This website’s login can also read another website’s folder on its server.';
const ADMINISTRATOR = 'The website’s files belong to an account that manages the whole server.';
const READ_ONLY = 'The login can’t change the website’s files.';
/** The server's own words stand in brackets, so that nobody takes them for Trellane's. */
const notSeen = (reason: string) =>
  reason ? `The server could not be looked at (${reason}).` : 'The server could not be looked at.';
const notChanged = (reason: string) =>
  reason
    ? `The server did not change its logins (${reason}).`
    : 'The server did not change its logins.';

/** Why a website gets no login of its own. */
export interface Problem {
  state: 'not-isolated' | 'failed';
  reason: string;
  /** The folders of other accounts that let the login read them. */
  reaches?: string;
}

/**
 * Looks what a login of the website's own would reach, and changes nothing. An administrator finds all `websites`; the
 * `others` are those that such a login can read.
 */
export async function lookAround(
  { servers }: Pick<Services, 'servers'>,
  { neighbours, staging, ...place }: SitePlace,
  options: Pick<ShortCommand, 'anew' | 'limit'> = {},
): Promise<{
  isRoot: boolean;
  websites: string[];
  others: string[];
  problem: Problem | undefined;
}> {
  const own = [place.folder, ...(staging ? [`--staging=${staging}`] : [])];
  const command = scriptCommand('facts.sh', [...own, ...neighbours]);
  const { exitCode, stdout, stderr } = await servers.run(place, { command, ...options });
  const lines = stdout.split('\n');
  const tells = (fact: string) => lines.some((line) => line.startsWith(fact));
  const named = (fact: string) =>
    lines.flatMap((line) => (line.startsWith(fact) ? line.slice(fact.length) : []));
  const seen = {
    isRoot: tells('root: yes'),
    websites: named('website: '),
    others: named('other: '),
  };
  if (exitCode !== 0) return { ...seen, problem: failed(notSeen(reasonIn(stderr))) };
  const open = named('open: ');
  if (open.length && open.length === seen.others.length) {
    const reaches = open.filter(isPath).slice(0, 10).join(', ');
    return { ...seen, problem: { state: 'not-isolated', reason: READS_OTHERS, reaches } };
  }
  const reason =
    (seen.others.length && SHARED) ||
    (tells('administrator: yes') && ADMINISTRATOR) ||
    (tells('writes: no') && READ_ONLY);
  return { ...seen, problem: reason ? { state: 'not-isolated', reason } : undefined };
}

/** Agents read it: a path has no room for a sentence. */
const isPath = (name: string) => /^\S{1,300}$/.test(name);

export const failed = (reason: string): Problem => ({ state: 'failed', reason });

/**
 * Why the login is not the website's own; nothing when it reaches this website and no other. Fails with `NothingStarted` where
 * the hosting's access can't look.
 */
export async function problemOf(
  services: Services,
  place: SitePlace,
  login: SiteLogin,
): Promise<Problem | undefined> {
  const signIn = signInWith(place.signIn, login);
  // A login that was made for the website can't see for itself which others it might read.
  const { websites } = isMade(place, login) ? await lookAround(services, place) : { websites: [] };
  const neighbours = [...new Set([...place.neighbours, ...websites])];
  try {
    const { problem } = await lookAround(
      services,
      { ...place, signIn, neighbours },
      { anew: true },
    );
    if (problem) return problem;
  } catch (error) {
    if (!(error instanceof NothingStarted)) throw error;
    return failed(error.isUnanswered ? error.message : LOGIN_NOT_LET_IN);
  }
  const found = await lookAs(services, place, signIn);
  return 'problem' in found ? failed(found.problem) : undefined;
}

/** Whether the login can change the website's folder, as far as the server says so. */
export async function mayWrite({ servers }: Services, place: SitePlace, login: SiteLogin) {
  const server = { ...place, signIn: signInWith(place.signIn, login), folder: '.' };
  const command = `[ -w ${quoted(place.folder)} ]`;
  const { exitCode } = await servers.run(server, { command }).catch((error) => {
    if (error instanceof NothingStarted) return { exitCode: null };
    throw error;
  });
  return exitCode !== 1;
}

/** Whether the hosting's own access finds no working WordPress either. */
export const isDown = async (services: Services, place: SitePlace) =>
  'problem' in (await lookAs(services, place, place.signIn));

const lookAs = (services: Services, { folder, php, address }: SitePlace, signIn: ServerSignIn) =>
  lookToConnect(services, signIn, { sitePath: folder, phpBinary: php || 'php', url: address });

const signInWith = (signIn: ServerSignIn, { username, privateKey }: SiteLogin): ServerSignIn => ({
  ...signIn,
  username,
  secret: { privateKey },
});

/** Lets the login in: by its key alone where the login is there already. Called again, it changes nothing. */
export const letIn = (services: Services, place: SitePlace, login: SiteLogin) =>
  isMade(place, login)
    ? change(services, place, login, ['create-site-login.sh', 'create'])
    : change(services, place, login, ['place-key.sh', 'add']);

/** The login stays: the server keeps no copy of what was there before. */
export async function keep(services: Services, place: SitePlace, login: SiteLogin) {
  if (!isMade(place, login)) await change(services, place, login, ['place-key.sh', 'keep']);
}

/** Leaves the server as it was before `letIn`. */
export const takeBack = (
  services: Pick<Services, 'servers'>,
  place: SitePlace,
  login: SiteLogin,
) =>
  isMade(place, login)
    ? change(services, place, login, ['create-site-login.sh', 'remove'])
    : change(services, place, login, ['place-key.sh', 'remove']);

/** As root, for this website: a name of its own for the account to which the files belong. */
export const isMade = ({ signIn }: SitePlace, { username }: SiteLogin) =>
  username !== signIn.username && username.startsWith('trellane-');

/** Answers why the server did not do it; nothing when it did. */
async function change(
  { servers }: Pick<Services, 'servers'>,
  place: SitePlace,
  { username, publicKey }: SiteLogin,
  [script, form]: [script: string, form: string],
) {
  // A keys file is changed by whoever it belongs to.
  const isOwn = username === place.signIn.username;
  const command = scriptCommand(script, [form, username, place.folder, publicKey], !isOwn);
  try {
    // The website's folder may have gone since.
    const { exitCode, stderr } = await servers.run({ ...place, folder: '.' }, { command });
    return exitCode === 0 ? undefined : notChanged(reasonIn(stderr));
  } catch (error) {
    if (error instanceof NothingStarted) return error.message;
    throw error;
  }
}

const FOLDER = 'system-skills/brightfen-website-access/scripts/';

/** A script that agents use, too. It runs as the administrator where the login may be that. */
function scriptCommand(name: string, args: readonly string[], asAdministrator = true) {
  const text = bundle.files.find(({ path }) => path === FOLDER + name)?.text ?? 'exit 1';
  const script = `sh -c ${[text, name, ...args].map(quoted).join(' ')}`;
  if (!asAdministrator) return script;
  return `as=; if [ "$(id -u)" != 0 ] && sudo -n true 2>/dev/null; then as='sudo -n'; fi; $as ${script}`;
}
