/*
 * Matches websites of the workspace with websites at ADM Tools and proves that WordPress can be
 * reached there. Connecting a known website and adding a found one both go through connectedWith,
 * which picks the website, gets a sign-in for its server and inspects the folder. orProblem turns
 * the expected failures into values, so that both callers can tell them from success by the
 * "problem" key. Connecting then ends the check on the existing record. Adding repeats its lookups
 * inside whileNobodyAdds before it writes, because the remote work took place outside.
 */
import type {
  AnswerOf,
  admToolsRequests,
  InputOf,
  ListedWebsite,
} from '../../../shared/cloud/index.ts';
import type { Database } from '../../database/index.ts';
import { Refusal } from '../../http/refusal.ts';
import type { Services } from '../../http/route.ts';
import { lookToConnect } from '../explorations/index.ts';
import { AMBIGUOUS, DISABLED } from '../known-website.ts';
import { type Existing, entryIn, whileNobodyAdds } from '../taken-folder.ts';
import { endCheck, foundAgain, saveOutcome, websiteToCheck } from '../website-check.ts';
import { insertWebsite } from '../websites.ts';
import { hostOf } from '../wordpress.ts';
import { withAccount } from './account.ts';
import { type AdmToolsApi, AdmToolsProblem, type AdmWebsite, NewPasswordNeeded } from './api.ts';
import { serverOfAccount } from './server-access.ts';

/**
 * Used when a website is sought by its address; GONE is the answer when it is sought by a saved
 * id.
 */
const NO_MATCH = 'Brightfen could not match this website to one exact ADM Tools site.';
const GONE = 'This website is no longer available in the connected ADM Tools account.';
const HAS_STAGING = 'This website has a staging website already.';
const IN_WORKSPACE =
  'This website is in the workspace already. Choose it as staging in the workflow setup.';
const NO_FOLDER = 'ADM Tools did not return one exact server folder for this website.';

/** Connects a website of the workspace with the one that it is at ADM Tools. */
export async function connectAdmWebsite(
  services: Services,
  hostingId: string,
  { siteId, newPassword = false }: InputOf<typeof admToolsRequests.connectWebsite>['body'],
): Promise<AnswerOf<typeof admToolsRequests.connectWebsite>> {
  const { database } = services;
  const site = await websiteToCheck(database, hostingId, siteId);
  // Stops before ADM Tools or the server is contacted.
  if (site.status === 'disabled') return { ok: false, error: DISABLED };
  const outcome = await orProblem(connected(services, hostingId, { ...site, newPassword }));
  // A question to a person is not a failed check, so it is returned without ending the check on
  // the record.
  if ('asks' in outcome) return { ok: false, ...refusedFor(outcome) };
  // Other problems are recorded like a success. The sign-in is there only if the work got as far
  // as the server.
  return endCheck(database, site, outcome, 'signIn' in outcome ? outcome.signIn : undefined);
}

/** Adds a website that was found at ADM Tools. It has to be connected first: otherwise there is none. */
export async function addAdmWebsite(
  services: Services,
  workspaceId: string,
  asked: ListedWebsite,
): Promise<{ id: string } | Refused | Existing> {
  const { hostingId, discoveredWebsiteId: providerWebsiteId, stagingOf, newPassword } = asked;
  // Spares the slow remote work when the answer is known. It is asked again before the insert, as
  // another staging website may have been bound meanwhile.
  if (stagingOf && (await hasStaging(services.database, stagingOf))) return { error: HAS_STAGING };
  const outcome = await orProblem(
    connected(services, hostingId, { connection: { providerWebsiteId }, newPassword }),
  );
  if ('problem' in outcome) {
    // Problems from orProblem carry no record. Those found while looking at WordPress may, and
    // then the failed check is saved on that record and its id goes back as the existing one.
    if (!('known' in outcome && outcome.known)) return refusedFor(outcome);
    const { known, problem } = outcome;
    await endCheck(services.database, known, outcome, outcome.signIn);
    return { error: problem, existing: known.id };
  }
  const { found, serverId, verified, signIn } = outcome;
  // connectedWith has refused a website without an absolute path, so the fallback only satisfies
  // the type.
  const folder = { workspaceId, sitePath: found.path ?? '' };
  return whileNobodyAdds(services, signIn, folder, async (open, inFolder) => {
    // Looked up anew, because the record that connectedWith saw, or missed, may have changed
    // since.
    const known = await recordOf(open, hostingId, found);
    if (known) {
      if (known.status === 'disabled') return { error: DISABLED };
      // Matters only when staging is asked for: a record that is here already passes if it is
      // bound to that same production website and not detached. Without stagingOf, the record is
      // simply updated.
      const stands = known.production_site_id === stagingOf && !known.staging_detached_at;
      if (stagingOf && !stands) return { error: IN_WORKSPACE };
      await saveOutcome(open, known.id, outcome);
      return { id: known.id };
    }
    // An entry found here becomes the answer, and nothing is inserted.
    const taken = entryIn(inFolder, `https://${found.host}`);
    if (taken) return taken;
    if (stagingOf && (await hasStaging(open, stagingOf))) return { error: HAS_STAGING };
    const website = { name: found.host.replace(/^www\./, ''), url: `https://${found.host}` };
    const site = await insertWebsite(
      open,
      { workspace_id: workspaceId, hosting_id: hostingId, ...website, ...verified },
      serverId,
    );
    // Needs the id of the new record, so it follows the insert.
    if (stagingOf) await bindStaging(open, site.id, stagingOf);
    return site;
  });
}

/** A website that was brought here from another server is known by its address alone. */
async function recordOf(open: Database, hostingId: string, { id, host }: AdmWebsite) {
  const sites = await open
    .selectFrom('websites')
    .select(['id', 'url', 'status', 'connection', 'production_site_id', 'staging_detached_at'])
    .where('hosting_id', '=', hostingId)
    .execute();
  // A saved id wins over any address, so a changed host name does not lead to a second record.
  const bound = sites.find(({ connection }) => connection.providerWebsiteId === id);
  if (bound) return bound;
  const [site, ...others] = sites.filter(
    ({ url, connection }) =>
      !connection.providerWebsiteId &&
      new URL(url).pathname === '/' &&
      hostOf(url) === hostOf(`https://${host}`),
  );
  // A Refusal passes through orProblem unchanged, so this ends the request instead of becoming a
  // problem value.
  if (others.length) throw new Refusal(409, AMBIGUOUS);
  return site;
}

/**
 * A detached staging website no longer counts, which leaves room for a new one.
 */
const hasStaging = async (database: Database, productionId: string) =>
  (await database
    .selectFrom('websites')
    .select('id')
    .where('production_site_id', '=', productionId)
    .where('staging_detached_at', 'is', null)
    .executeTakeFirst()) !== undefined;

/**
 * Marks the website in two tables, through the same handle as the insert. The second update
 * changes existing rows only and creates none.
 */
async function bindStaging(open: Database, siteId: string, productionId: string) {
  await open
    .updateTable('websites')
    .set({ production_site_id: productionId })
    .where('id', '=', siteId)
    .execute();
  await open
    .updateTable('site_environments')
    .set({ environment: 'staging' })
    .where('site_id', '=', siteId)
    .execute();
}

/**
 * What is known before ADM Tools is asked. A website of the workspace brings its id and address;
 * one that is being added brings only the id it has at ADM Tools.
 */
interface Known {
  /** Of one that the workspace has already. */
  id?: string;
  url?: string;
  newPassword?: boolean | undefined;
  connection: { providerWebsiteId?: string | undefined };
}

const connected = (services: Services, hostingId: string, known: Known) =>
  withAccount(services, hostingId, (api) => connectedWith(api, services, hostingId, known));

/** Finds the website there, gets into its server, and looks at its WordPress. */
async function connectedWith(
  api: AdmToolsApi,
  services: Services,
  hostingId: string,
  { id: siteId, url, newPassword = false, connection }: Known,
) {
  const [accounts, websites] = await Promise.all([api.accounts(), api.websites()]);
  const found = exactlyOne(websites, { url, connection });
  const account = accounts.find(({ id }) => id === found.account_id);
  // The website is listed, but the account that it names is not.
  if (!account) throw new AdmToolsProblem(GONE);
  const { serverId, signIn } = await serverOfAccount({
    services,
    hostingId,
    account,
    api,
    newPassword,
  });
  // Sitting before the look at WordPress, this keeps a missing or relative path from being used as
  // the folder.
  if (!found.path?.startsWith('/')) throw new AdmToolsProblem(NO_FOLDER);
  const place = { sitePath: found.path, phpBinary: 'php', url };
  const wordpress = await lookToConnect(services, signIn, place);
  // Undefined for a sign-in without a password. It is spread over the old verification below, so
  // an earlier "password" does not outlive a change of access.
  const serverAccess = 'password' in signIn.secret ? ('password' as const) : undefined;
  // A website that is being added may have a record already, found by its ADM Tools id or its
  // address.
  const id = siteId ?? (await recordOf(services.database, hostingId, found))?.id;
  // Its server may have turned out to be another one just now.
  const known = id ? await websiteToCheck(services.database, hostingId, id) : undefined;
  // Without a record the status is empty and there is no earlier verification to carry over.
  const { status = '', verification } = known ?? {};
  // Saving the ids of website and account here lets the next check match by id instead of by host.
  const outcome = foundAgain(wordpress, place, {
    url: url ?? `https://${found.host}`,
    status,
    connection: { ...connection, providerWebsiteId: found.id, providerAccountId: account.id },
    verification: { ...verification, serverAccess },
  });
  // The outcome adds either a problem or what was verified, next to the record and the sign-in
  // that the callers need to save it.
  return { known, found, serverId, signIn, ...outcome };
}

interface Problem {
  problem: string;
  /** What a person has to allow first. */
  asks?: 'new-password';
}
type Refused = { error: string; asks?: 'new-password' };

/**
 * Leaves the asks key out altogether when nothing is asked, since connectAdmWebsite tests for the
 * key's presence.
 */
const refusedFor = ({ problem, asks }: Problem) => ({ error: problem, ...(asks && { asks }) });

/**
 * Takes a promise that is already running. Errors other than the two expected kinds are thrown on.
 */
async function orProblem<Result>(work: Promise<Result>): Promise<Result | Problem> {
  try {
    return await work;
  } catch (error) {
    if (error instanceof NewPasswordNeeded) return { problem: error.message, asks: 'new-password' };
    if (error instanceof AdmToolsProblem) return { problem: error.message };
    throw error;
  }
}

/**
 * With a saved id only the id counts, even if the host has changed. Without one the hosts are
 * compared, and two websites with the same host are refused rather than guessed between.
 */
function exactlyOne(websites: readonly AdmWebsite[], { url = '', connection }: Known): AdmWebsite {
  const { providerWebsiteId } = connection;
  const matches = websites.filter(({ id, host }) =>
    providerWebsiteId ? id === providerWebsiteId : hostOf(`https://${host}`) === hostOf(url),
  );
  const [found, ...others] = matches;
  if (!found || others.length) throw new AdmToolsProblem(providerWebsiteId ? GONE : NO_MATCH);
  return found;
}
