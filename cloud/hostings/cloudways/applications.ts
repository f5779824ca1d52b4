/*
 * Leads a run from the list of Cloudways applications to a verified website. Listing saves the
 * ids, selecting saves one application for the run, and the readiness and verification steps then
 * work on that selection. Requests for a run go through withAccount, which supplies the saved
 * token, and orRefusal turns Cloudways' errors into refusals. Verification also signs in to the
 * server over SSH and writes the website only after the WordPress found there fits the
 * application.
 */
import type {
  AnswerOf,
  CloudwaysApplication,
  cloudwaysRequests,
} from '../../../shared/cloud/index.ts';
import { transaction } from '../../database/index.ts';
import { Refusal } from '../../http/refusal.ts';
import type { Services } from '../../http/route.ts';
import { quoted, type ServerSignIn } from '../../website-server/index.ts';
import { MOST_NAMED, questionAboutAccount } from '../account-question.ts';
import { lookToConnect } from '../explorations/index.ts';
import { forgetProviderToken, providerToken } from '../provider-token.ts';
import { changeConnection, demandSameAccess } from '../saved-connection.ts';
import { signInOf } from '../sign-in.ts';
import { insertWebsite } from '../websites.ts';
import { hostOf, installed } from '../wordpress.ts';
import { CloudwaysProblem, cloudwaysApi } from './api.ts';
import { handoffOf, type Run, saveApplication } from './handoff.ts';

type Readiness = AnswerOf<typeof cloudwaysRequests.sshReadiness>['result'];
type Verified = AnswerOf<typeof cloudwaysRequests.verifyWebsite>;

/**
 * One answer for several cases: no verified key, no folder that the login can enter, or a
 * WordPress that belongs to another host.
 */
const KEY_REQUIRED: Verified = { verified: false, reason: 'website-key-required' };

const applicationsOf = (services: Services, run: Run) =>
  withAccount(services, run, (api) => api.applications());

/** For another account than one would expect it answers what a person has to be asked first. */
export async function listApplications(
  services: Services,
  run: Run,
  { isMeant = false },
): Promise<AnswerOf<typeof cloudwaysRequests.applications>> {
  const { database } = services;
  const applications = await applicationsOf(services, run);
  const ids = applications.map(({ id }) => id);
  const names = applications.map(({ label, hostname }) => hostname ?? label);
  // Nothing is asked once a person has confirmed the account, or when it has no applications to
  // compare.
  const question =
    isMeant || !ids.length
      ? undefined
      : await questionAboutAccount(database, run.hostingId, {
          provider: 'cloudways',
          has: ids,
          // These are the ids that an earlier listing saved below.
          listedIn: ({ cloudways }) => cloudways?.applications ?? [],
          name: names.slice(0, MOST_NAMED).join(', '),
        });
  // Returned before the save, so an unconfirmed account does not replace the saved list.
  if (question) return { question };
  await transaction(database, (open) =>
    changeConnection(open, run.hostingId, (connection) => ({
      ...connection,
      cloudways: { applications: ids },
    })),
  );
  return { applications };
}

/**
 * Fetches the list again instead of relying on the one shown, so an id that has since disappeared
 * is refused and not saved.
 */
export async function selectApplication(services: Services, run: Run, applicationId: string) {
  const applications = await applicationsOf(services, run);
  const application = applications.find(({ id }) => id === applicationId);
  if (!application)
    throw new Refusal(409, 'This application is no longer available in the Cloudways account.');
  await saveApplication(services.database, run.runId, application);
}

/** Whether a website's key can be used for the selected application at all. */
export const readinessOf = (services: Services, run: Run): Promise<Readiness> =>
  withAccount(services, run, async (api, selected) => {
    try {
      // Read afresh, to be compared with what was saved at selection.
      const { server: _, login, ...now } = await api.application(selected);
      // A move to another server or a new hostname means that the person chose something that is
      // no longer the same. This goes first, so a changed application is not reported as lacking a
      // login or SSH.
      if (now.serverId !== selected.serverId || now.hostname !== selected.hostname)
        return 'application-changed';
      if (!login) return 'credential-unavailable';
      return (await api.takesSsh(selected)) ? 'ready' : 'ssh-disabled';
    } catch (error) {
      // A limited token may have been made without this permission.
      if (error instanceof CloudwaysProblem && error.status === 403) return 'tool-unavailable';
      if (error instanceof CloudwaysProblem && error.status === 404) return 'application-changed';
      // The rest is left to orRefusal, which also forgets a token refused with 401.
      throw error;
    }
  });

/** Proves the WordPress of the selected application, with the key that a person has placed for it. */
export async function verifyApplication(services: Services, run: Run): Promise<Verified> {
  const { database } = services;
  const { login, ...application } = await withAccount(services, run, (api, selected) =>
    api.application(selected),
  );
  const { connection, workspace_id } = await database
    .selectFrom('hostings')
    .select(['connection', 'workspace_id'])
    .where('id', '=', run.hostingId)
    .executeTakeFirstOrThrow();
  const { ssh } = connection;
  // Both are needed: the key must have been proven, and the sign-in below is tied to the saved
  // fingerprint.
  if (!ssh?.verifiedAt || !ssh.fingerprint) return KEY_REQUIRED;
  const seen = { fingerprint: ssh.fingerprint, trustServer: false };
  const signIn = await signInOf(services, run.hostingId, seen);
  const sitePath = signIn && (await folderOf(services, signIn, login));
  // Covers a missing sign-in, a folder that could not be entered and an empty path alike.
  if (!sitePath) return KEY_REQUIRED;
  const { hostname } = application;
  // Without a hostname the url is left out, and WordPress' own home address decides below.
  const place = { sitePath, phpBinary: 'php', ...(hostname && { url: `https://${hostname}` }) };
  const wordpress = await lookToConnect(services, signIn, place);
  if ('problem' in wordpress) throw new Refusal(409, wordpress.problem);
  // With the hostname shop.example.com and a home on blog.example.com the hosts differ, and the
  // check below stops. Without a hostname the address comes from the home itself, so the two
  // agree.
  const url = `https://${hostname ?? hostOf(wordpress.home)}`;
  // The login leads to another application of the server.
  if (hostOf(wordpress.home) !== hostOf(url)) return KEY_REQUIRED;
  const verified = installed(wordpress, place, { url });
  await transaction(database, async (open) => {
    // Reading the server took place before this transaction, so the access is checked again before
    // anything is written. The result is not used: only an error thrown here stops the writes.
    await demandSameAccess(open, signIn);
    const sites = await open
      .selectFrom('websites')
      .select(['id', 'url', 'status'])
      .where('hosting_id', '=', run.hostingId)
      .execute();
    // Compared by host alone, whatever path the saved address has.
    const known = sites.find((site) => hostOf(site.url) === hostOf(url));
    // A known website gets the new verification, unless it is disabled; then its record is left as
    // it is.
    if (!known) {
      // An empty label gives way to the host.
      const name = application.label || (hostOf(url) ?? url);
      const website = { workspace_id, hosting_id: run.hostingId, name, url, ...verified };
      await insertWebsite(open, website, undefined);
    } else if (known.status !== 'disabled')
      await open.updateTable('websites').set(verified).where('id', '=', known.id).execute();
  });
  return { verified: true };
}

/** An application's own login begins beside its files; the login of the whole server finds them by its name. */
async function folderOf({ servers }: Services, signIn: ServerSignIn, login: string) {
  // The shell reads this as (first cd or second cd) and then pwd, so pwd runs after whichever
  // succeeded. For the login "abc" it tries applications/abc/public_html, then public_html. The
  // first failure is expected, so its message is hidden.
  const command = `cd ${quoted(`applications/${login}/public_html`)} 2>/dev/null || cd public_html && pwd`;
  const { exitCode, stdout } = await servers.run(
    { signIn, folder: '.', php: '' },
    { command, limit: 15_000 },
  );
  // If neither folder can be entered the exit code is not 0, and the caller gets undefined.
  return exitCode === 0 ? stdout.trim() : undefined;
}

/** The host names of what the saved token opens. One that Cloudways refuses is forgotten, and opens nothing the next time. */
export async function websitesOfToken(services: Services, hostingId: string): Promise<string[]> {
  const saved = await providerToken(services, hostingId);
  // Without a saved token Cloudways is not asked, and the answer is an empty list.
  const applications = saved
    ? await orRefusal(services, hostingId, cloudwaysApi(saved.token).applications())
    : [];
  // An application without a hostname is given by its label.
  return applications.map(({ hostname, label }) => hostname ?? label);
}

/** Asks Cloudways in the name of the run. */
async function withAccount<Result>(
  services: Services,
  run: Run,
  work: (api: ReturnType<typeof cloudwaysApi>, selected: CloudwaysApplication) => Promise<Result>,
): Promise<Result> {
  const { application } = await handoffOf(services.database, run);
  const saved = await providerToken(services, run.hostingId);
  if (!saved) throw new Refusal(409, 'Authorize Cloudways first.');
  // Before a selection there is no application behind this cast. Listing can run then because it
  // ignores the second argument; work that uses it needs selectApplication to have come first.
  const asked = work(cloudwaysApi(saved.token), application as CloudwaysApplication);
  return orRefusal(services, run.hostingId, asked);
}

/** A token that is refused there is of no use for the next one either. */
async function orRefusal<Result>(services: Services, hostingId: string, asked: Promise<Result>) {
  try {
    return await asked;
  } catch (error) {
    // Errors of other kinds, such as a Refusal or a failed parse, keep their own form.
    if (!(error instanceof CloudwaysProblem)) throw error;
    // After a 401 the token is gone before the refusal is thrown, so the next request of a run
    // ends with "Authorize Cloudways first." Other statuses leave the token saved.
    if (error.status === 401) await forgetProviderToken(services, hostingId);
    throw new Refusal(409, error.message);
  }
}
