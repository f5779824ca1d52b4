/*
 * Keeps the list of websites, carries out their changes in the background and answers the requests
 * about them. The list lives in memory and is saved to a JSON file; states, jobs and server
 * handles are in memory only. A request that changes something goes through begin, which marks the
 * website as busy, returns at once and records the outcome later. At opening, unfinished additions
 * are done again and websites that ran are started.
 */
import { randomBytes } from 'node:crypto';
import { existsSync, mkdirSync, readFileSync, renameSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';
import { z } from 'zod';
import { installWordPress, layOutWebsite } from './blank-website.ts';
import {
  DATABASE_ADMINISTRATOR,
  dataPlaces,
  phpFpmOf,
  type Request,
  SERVICES,
  type Status,
  sitePlaces,
} from './interface.ts';
import type { Router } from './router.ts';
import { startServers } from './servers.ts';

/** The person enters their password in a dialog before a new website is made. */
const DIALOG = 1500;

/**
 * Unknown keys are refused as well. A domain needs at least one dot: bakery.local passes, bakery
 * does not.
 */
const newSite = z.strictObject({
  name: z.string().min(1),
  domain: z.string().regex(/^[a-z0-9-]+(\.[a-z0-9-]+)+$/i),
  path: z.string().min(1),
  environment: z.literal('preferred'),
  wpAdminUsername: z.string().min(1),
  wpAdminPassword: z.string().min(1),
  wpAdminEmail: z.email(),
  goToSite: z.boolean(),
});

/**
 * One entry of the saved list. The objects are changed in place, and a change lasts beyond the
 * process only after save.
 */
interface Site {
  id: string;
  name: string;
  domain: string;
  path: string;
  databasePassword: string;
  /** Until its WordPress stands; a crash must not lose it. */
  adding?: { job: string; user: string; password: string; email: string };
  /** There is no window in which the person could start it again after a restart. */
  runs?: boolean;
}

export interface LocalAppPlaces {
  /** The home folder of the person whose Local this is. */
  home: string;
  /** The app's own folder. */
  localApp: string;
  /** WordPress, as its makers publish it. */
  wordpress: string;
  /** This folder in the project. */
  sources: string;
}

/** A refusal that the caller is told. */
export class Refusal extends Error {}

/** The websites of the app and what can be asked about them. Those that ran before start again. */
export function openSites(places: LocalAppPlaces, restartRouter: Router['restart']) {
  const { home, localApp, wordpress, sources } = places;
  const { data, sites: file } = dataPlaces(home);
  const sites: Site[] = existsSync(file) ? JSON.parse(readFileSync(file, 'utf8')) : [];
  // Not saved: after a restart only the jobs of unfinished additions are known again.
  const jobs = new Map<string, 'working' | 'successful' | 'failed'>();
  // A website without an entry here counts as halted.
  const states = new Map<string, Status>();
  // Has an entry only while all servers of a website are up; placeOf relies on that.
  const running = new Map<string, Awaited<ReturnType<typeof startServers>>>();
  const work = new Set<Promise<void>>();

  const save = () => {
    // Written beside the old file and then renamed over it, so a crash during writing leaves the
    // former list whole.
    writeFileSync(`${file}.new`, JSON.stringify(sites, null, 2), { mode: 0o600 });
    renameSync(`${file}.new`, file);
  };
  const placesOf = (site: Site) => sitePlaces(data, site);
  const statusOf = ({ id }: Site) => states.get(id) ?? 'halted';
  const shown = (site: Site) => ({
    id: site.id,
    name: site.name,
    domain: site.domain,
    path: site.path.startsWith(`${home}/`) ? `~${site.path.slice(home.length)}` : site.path,
    url: `http://${site.domain}`,
    status: statusOf(site),
  });
  const find = (id: unknown) => {
    const site = sites.find((known) => known.id === id);
    if (!site) throw new Refusal(`There is no site with the id ${id}.`);
    return site;
  };
  /** Goes on by itself; the answer only says that it has begun. */
  const begin = (site: Site, status: Status, change: () => Promise<Status>) => {
    // Runs after success and failure alike. A failed change is logged and ends as halted, and runs
    // is saved to match, so a website that failed to start is not tried at the next opening.
    const finish = async () => {
      const next = await change().catch((error: Error): Status => {
        console.error(`${site.name}: ${error.message}`);
        return 'halted';
      });
      states.set(site.id, next);
      site.runs = next === 'running';
      save();
      restartRouter();
    };
    // Set before the change begins, so the answer to this request already shows it and a further
    // start or stop is refused.
    states.set(site.id, status);
    const finished = finish();
    // Lets close wait for changes that are under way.
    work.add(finished);
    void finished.finally(() => work.delete(finished));
  };
  const serve = async (site: Site): Promise<Status> => {
    const { domain, databasePassword } = site;
    const phpFpm = phpFpmOf(localApp);
    const servers = await startServers({
      places: placesOf(site),
      domain,
      databasePassword,
      phpFpm,
    });
    running.set(site.id, servers);
    return 'running';
  };
  const halt = async ({ id }: Site): Promise<Status> => {
    // Without servers there is nothing to close, so this also suits a halted website or an
    // addition that failed early.
    await running.get(id)?.close();
    running.delete(id);
    return 'halted';
  };
  const add = (site: Site, adding: NonNullable<Site['adding']>) => {
    // The job's id is split off; user, password and email go on to the installation.
    const { job, ...administrator } = adding;
    jobs.set(job, 'working');
    begin(site, 'adding', async () => {
      try {
        await pause(DIALOG);
        const files = { wordpress, theme: join(sources, 'theme') };
        await layOutWebsite(placesOf(site), files, site.databasePassword);
        // The servers are up before WordPress is installed, and they stay up afterwards.
        await serve(site);
        const { name, domain } = site;
        const programs = { php: '/usr/bin/php', script: join(sources, 'install.php') };
        await installWordPress(placesOf(site), programs, { name, domain, ...administrator });
        // Removed only now: after a crash before this point, the next opening repeats the whole
        // addition under the same job id. It also takes the administrator's password out of the
        // saved list.
        delete site.adding;
        save();
        jobs.set(job, 'successful');
        return 'running';
      } catch (error) {
        // The servers are stopped and the entry goes, which frees its name and domain. The error
        // is thrown on so that begin logs it.
        await halt(site);
        sites.splice(sites.indexOf(site), 1);
        save();
        jobs.set(job, 'failed');
        throw error;
      }
    });
  };
  // Must exist before the first save, which writes into it.
  mkdirSync(data, { recursive: true, mode: 0o700 });
  for (const site of sites) {
    if (site.adding) add(site, site.adding);
    else if (site.runs) begin(site, 'starting', () => serve(site));
  }

  // Asking for the state that a website already has changes nothing and is no error. From halted,
  // a start answers with starting; while that lasts, both requests are refused.
  const control = (site: Site, wanted: 'running' | 'halted') => {
    const status = statusOf(site);
    if (status === wanted) return shown(site);
    if (status !== 'running' && status !== 'halted')
      throw new Refusal(`${site.name} is busy: ${status}.`);
    if (wanted === 'running') begin(site, 'starting', () => serve(site));
    else begin(site, 'stopping', () => halt(site));
    return shown(site);
  };
  // The type demands an answer for each known request. The outer key has to be the field that the
  // query names, so databaseAccount and siteLocation both answer under site.
  const answers: Record<Request, (variables: Record<string, unknown>) => unknown> = {
    sites: () => ({ sites: sites.map(shown) }),
    site: ({ id }) => {
      const site = find(id);
      const { webRoot, conf } = placesOf(site);
      return { site: { ...shown(site), services: SERVICES, paths: { webRoot, conf } } };
    },
    databaseAccount: ({ id }) => {
      const { databasePassword: password } = find(id);
      return { site: { id, mysql: { user: DATABASE_ADMINISTRATOR, password } } };
    },
    siteLocation: ({ id }) => {
      const { path, url, status } = shown(find(id));
      return { site: { id, path, url, status } };
    },
    addSite: ({ input }) => {
      const told = newSite.safeParse(input);
      if (!told.success) throw new Refusal('The input of addSite is not complete.');
      const {
        name,
        domain,
        path: given,
        wpAdminUsername: user,
        wpAdminPassword: password,
      } = told.data;
      // Only a leading ~/ is replaced: ~/Local Sites/bakery lands in the home folder, while
      // ~other/bakery stays as it is and fails the check for an absolute path.
      const path = given.replace(/^~(?=\/)/, home);
      if (sites.some((site) => site.name === name || site.domain === domain))
        throw new Refusal('A site of this name exists.');
      // Even an empty folder is refused if it exists already.
      if (!path.startsWith('/') || existsSync(path))
        throw new Refusal('The site needs a folder of its own.');
      const job = shortId();
      const adding = { job, user, password, email: told.data.wpAdminEmail };
      const databasePassword = randomBytes(12).toString('hex');
      const site = { id: shortId(), name, domain, path, databasePassword, adding };
      sites.push(site);
      // Saved before the work begins, so that a restart can take it up again.
      save();
      add(site, adding);
      // This id is the job's, to be asked about with job; the website's own id comes from sites.
      return { addSite: { id: job, status: jobs.get(job) } };
    },
    job: ({ id }) => {
      const status = jobs.get(String(id));
      // An unknown job gives null, whereas an unknown website is a refusal.
      return { job: status ? { id, status } : null };
    },
    startSite: ({ id }) => ({ startSite: pick(control(find(id), 'running')) }),
    stopSite: ({ id }) => ({ stopSite: pick(control(find(id), 'halted')) }),
  };
  return {
    answer: (request: Request, variables: Record<string, unknown>) => answers[request](variables),
    /** The socket on which a website listens to the router. */
    placeOf(domain: string) {
      // The router asks in lower case, but a domain may have been stored with capitals.
      const site = sites.find((known) => known.domain.toLowerCase() === domain);
      return site && running.has(site.id) ? placesOf(site).sockets.web : undefined;
    },
    async close() {
      // Changes under way finish first, so no server starts after the halting. Halting here
      // bypasses begin: runs stays true in the file, and these websites start again next time.
      await Promise.all(work);
      await Promise.all(sites.map(halt));
    },
  };
}

const pick = ({ id, status }: { id: string; status: Status }) => ({ id, status });

/**
 * Six bytes give eight characters, the length that hasRoomForSockets reckons with. A leading - or
 * _ becomes a, so an id never looks like a command's switch.
 */
const shortId = () => randomBytes(6).toString('base64url').replace(/^[-_]/, 'a');
