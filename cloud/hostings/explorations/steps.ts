import { isDeepStrictEqual } from 'node:util';
import type { z } from 'zod';
import type {
  Exploration,
  explorationRequests,
  HostingConnection,
  Observed,
  User,
  WebsiteCandidate,
} from '../../../shared/cloud/index.ts';
import { type Database, transaction } from '../../database/index.ts';
import { Refusal } from '../../http/refusal.ts';
import type { Services } from '../../http/route.ts';
import { NothingStarted, type ServerSignIn } from '../../website-server/index.ts';
import { isOpen } from '../access-revision.ts';
import { builtInServer } from '../built-in-server.ts';
import { signInOf } from '../sign-in.ts';
import { isNamelessWordPress, observedIn } from './candidates.ts';
import { lockedHosting, noExploration, saveDiscovery } from './exploration.ts';
import { surveyServer } from './survey.ts';
import { homeOf, prepareWpCli, provenWordPress, readiness } from './wp-cli.ts';

type WantedStep = z.output<typeof explorationRequests.explore.body>;
type Connection = HostingConnection;

/** An exploration that goes on, with the access that it looks at the server by. */
interface OpenExploration {
  services: Services;
  hostingId: string;
  run: Exploration;
  signIn: ServerSignIn;
}

const MOST_OBSERVATIONS = 40;
/** Whatever else is looked into, an earlier look has named it. */
const STARTS = ['~', '/home', '/var/www', '/srv/www', '/usr/share/nginx/html'];

/** Does the next step of an exploration, for the agent of its own conversation alone. */
export async function exploreServer(
  services: Services,
  { hostingId, user }: { hostingId: string; user: User },
  asked: WantedStep,
): Promise<Record<string, unknown>> {
  const { database } = services;
  const { runId, sourceChatId, operation } = asked;
  const { run, connection } = await transaction(database, async (open) => {
    const { connection } = await lockedHosting(open, hostingId);
    const current = connection.customDiscovery?.current;
    if (current?.id !== runId || current.chatId !== sourceChatId || current.actorId !== user.id)
      throw noExploration();
    // Whoever asks how it stands is to hear why it has failed.
    const goesOn = current.status !== 'failed' || operation !== 'status';
    const run = goesOn ? await taken(open, hostingId, connection, current) : current;
    return { run, connection };
  });
  if (operation === 'status') return { run, ...(await allObserved(database, run)) };
  const { lastSuccess } = connection.customDiscovery ?? {};
  if (operation === 'finish' && lastSuccess?.runId === run.id)
    return { saved: lastSuccess.websites, partial: lastSuccess.partial };
  if (!isOpen(run)) throw new Refusal(409, run.status === 'cancelled' ? CANCELLED : FINISHED);

  const { fingerprint = '' } = connection.ssh ?? {};
  const signIn = await signInOf(services, hostingId, { fingerprint, trustServer: false });
  if (!signIn) {
    await fail({ services, hostingId, run }, UNVERIFIED);
    throw new Refusal(409, UNVERIFIED);
  }
  const place: OpenExploration = { services, hostingId, run, signIn };
  try {
    return await step(place, asked);
  } catch (error) {
    if (!(error instanceof NothingStarted)) throw error;
    await fail(place, error.message);
    throw new Refusal(409, error.message);
  }
}

const UNVERIFIED = 'Verify this hosting’s server access first.';
const CANCELLED =
  'The person has cancelled this exploration. Open Explore websites to begin a new one.';
const FINISHED = 'This exploration has finished. Open Explore websites to begin a new one.';

/** The conversation works on it from now on, also after something has failed. */
async function taken(
  open: Database,
  hostingId: string,
  connection: Connection,
  current: Exploration,
): Promise<Exploration> {
  if (current.status !== 'queued' && current.status !== 'failed') return current;
  const startedAt = current.startedAt ?? new Date().toISOString();
  const run = { ...current, status: 'running', startedAt, finishedAt: null, error: null } as const;
  await saveDiscovery(open, hostingId, connection, { ...connection.customDiscovery, current: run });
  return run;
}

function step(place: OpenExploration, asked: WantedStep): Promise<Record<string, unknown>> {
  switch (asked.operation) {
    case 'observe':
      return observe(place, asked);
    case 'capabilities':
      return withCandidate(place, asked, readiness);
    case 'prepare-wordpress':
      return withCandidate(place, asked, prepareWpCli);
    case 'verify-wordpress':
      return withCandidate(place, asked, provenWordPress);
    case 'finish':
      return finish(place, asked);
    case 'status':
      throw noExploration();
    default:
      return asked.operation satisfies never;
  }
}

async function observe(place: OpenExploration, { requestId, observation }: WantedStep) {
  const { services, hostingId, run, signIn } = place;
  const { database } = services;
  if (!requestId || !observation)
    throw new Refusal(400, 'Send a new UUID as requestId, and the observation to make.');
  const earlier = await observations(database, run);
  const same = earlier.find((known) => known.request_id === requestId);
  if (same && !isDeepStrictEqual(same.asked, observation))
    throw new Refusal(409, 'This requestId was used for another observation. Make a new one.');
  if (same) return { run, ...same.found };
  if (earlier.length >= MOST_OBSERVATIONS)
    throw new Refusal(
      409,
      'This exploration has made its 40 observations. Finish it with what it found.',
    );
  const known = [...STARTS, ...earlier.flatMap(({ found }) => found.folders)];
  if (observation.kind === 'directory' && !known.includes(observation.path))
    throw new Refusal(409, 'Choose a starting point, or a folder that an observation has named.');

  const survey = await surveyServer(services, signIn, observation);
  const home = isNamelessWordPress(survey)
    ? await homeOf(services, signIn, survey.path)
    : undefined;
  return stillOpen(place, async (open) => {
    const found = observedIn(survey, await builtInServer(open, hostingId), home);
    await open
      .insertInto('exploration_observations')
      .values({
        exploration_id: run.id,
        request_id: requestId,
        hosting_id: hostingId,
        source_revision: run.sourceRevision,
        asked: JSON.stringify(observation),
        found: JSON.stringify(found),
      })
      .onConflict((conflict) => conflict.doNothing())
      .execute();
    return { run, ...found };
  });
}

async function withCandidate<Result extends object>(
  { services, run, signIn }: OpenExploration,
  { candidateId }: WantedStep,
  work: (services: Services, signIn: ServerSignIn, website: WebsiteCandidate) => Promise<Result>,
) {
  const { candidates } = await allObserved(services.database, run);
  const candidate = candidates.find(({ id }) => id === candidateId);
  if (!candidate)
    throw new Refusal(409, 'Choose the id of a website that an observation has named.');
  return { candidateId, ...(await work(services, signIn, candidate)) };
}

/** Saves what was found. Earlier finds stay, as long as the access that they were found by. */
async function finish(place: OpenExploration, { candidateIds = [], partial = false }: WantedStep) {
  const { services, hostingId, run } = place;
  const seen = await allObserved(services.database, run);
  if (!seen.count) throw new Refusal(409, 'Observe the server before you finish.');
  const chosen = seen.candidates.filter(({ id }) => candidateIds.includes(id));
  if (chosen.length < new Set(candidateIds).size)
    throw new Refusal(409, 'Choose only ids of websites that an observation has named.');
  const isPartial =
    partial || seen.notices.length > 0 || chosen.some(({ source }) => source === 'directory');
  return stillOpen(place, async (open, connection) => {
    const { lastSuccess } = connection.customDiscovery ?? {};
    const kept =
      lastSuccess?.sourceRevision === run.sourceRevision
        ? lastSuccess.websites.filter(({ id }) => !candidateIds.includes(id))
        : [];
    const websites = [...kept, ...chosen];
    const finishedAt = new Date().toISOString();
    await saveDiscovery(open, hostingId, connection, {
      current: { ...run, status: isPartial ? 'partial' : 'complete', finishedAt },
      lastSuccess: {
        runId: run.id,
        sourceRevision: run.sourceRevision,
        finishedAt,
        partial: isPartial,
        websites,
      },
    });
    return { saved: websites, partial: isPartial };
  });
}

/** What comes late changes nothing: the person may have cancelled, or changed the access, meanwhile. */
const stillOpen = <Answer>(
  { services, hostingId, run }: Omit<OpenExploration, 'signIn'>,
  work: (open: Database, connection: Connection) => Promise<Answer>,
) =>
  transaction(services.database, async (open) => {
    const { connection } = await lockedHosting(open, hostingId);
    const current = connection.customDiscovery?.current;
    const isSame = current?.id === run.id && current.sourceRevision === run.sourceRevision;
    if (!isSame || !isOpen(current)) throw noExploration();
    return work(open, connection);
  });

/** The same conversation may try again. */
const fail = (place: Omit<OpenExploration, 'signIn'>, error: string) =>
  stillOpen(place, (open, connection) =>
    saveDiscovery(open, place.hostingId, connection, {
      ...connection.customDiscovery,
      current: { ...place.run, status: 'failed', error, finishedAt: new Date().toISOString() },
    }),
  );

const observations = (database: Database, run: Exploration) =>
  database
    .selectFrom('exploration_observations')
    .select(['request_id', 'asked', 'found'])
    .where('exploration_id', '=', run.id)
    .where('source_revision', '=', run.sourceRevision)
    .orderBy('position')
    .execute();

/** A website's configured address counts before one that only its folder hints at. */
async function allObserved(
  database: Database,
  run: Exploration,
): Promise<Observed & { count: number }> {
  const made = await observations(database, run);
  const all = made.map(({ found }) => found);
  const seen = made.map(({ asked }) => asked?.kind === 'directory' && asked.path);
  const candidates = new Map<string, WebsiteCandidate>();
  for (const candidate of all.flatMap((found) => found.candidates))
    if (candidate.source !== 'directory' || !candidates.has(candidate.id))
      candidates.set(candidate.id, candidate);
  return {
    count: all.length,
    candidates: [...candidates.values()],
    folders: [...new Set(all.flatMap(({ folders }) => folders))].filter(
      (path) => !seen.includes(path),
    ),
    notices: [...new Set(all.flatMap(({ notices }) => notices))],
  };
}
