/*
 * Leads a Local website to its prepared copy by rewriting its two templates between a stop and a
 * start, and can put the earlier texts back. One call holds a lock on the journal's path, checks
 * the places, writes the journal and only then changes the website. Restoring reads that journal
 * again from disk and goes on only if it still carries the same attempt. Templates are overwritten
 * only while their text is one that the journal knows, so edits by others stop the work.
 */
import { randomUUID } from 'node:crypto';
import { join } from 'node:path';
import { z } from 'zod';
import { hasCode } from '../../base/errors/index.ts';
import { atomicFile, standingAt } from '../../base/files/index.ts';
import { withTimeLimit } from '../../base/time-limit/index.ts';
import {
  type Admit,
  boundedJson,
  LocalPreparationError,
  plainPreparationDirectory,
  preparedFolder,
} from '../app/index.ts';
import {
  bringSiteTo,
  type LocalRequest,
  localState,
  type RoutedSite,
  siteStatus,
} from './site-state.ts';
import {
  MOST_TEMPLATE,
  readTemplates,
  replaceTemplate,
  routedTemplates,
  TEMPLATES,
  type Templates,
  unroutedTemplates,
} from './templates.ts';

/** Local may have to finish a start first, and start the website again afterwards. */
const RESTORE_MILLISECONDS = 4 * 60_000;

interface RoutingOrder {
  /** Holds the journal of what was changed. */
  directory: string;
  site: RoutedSite;
  /** Where the closed server of the website listens. */
  socket: string;
  request: LocalRequest;
  /**
   * Gives up the routing only; restoring runs under a signal of its own.
   */
  signal: AbortSignal;
  /**
   * Asked before each step and once more after the start; when it throws, the routing fails and is
   * undone.
   */
  admit: Admit;
}

export interface LocalRoute {
  /** Gives the website back as the Local app had it. */
  restore(): Promise<void>;
}

const templates = z.strictObject({
  nginx: z.string().max(MOST_TEMPLATE),
  php: z.string().max(MOST_TEMPLATE),
});

/**
 * An unknown key or another version makes parsing throw. readJournal passes that on, so such a
 * journal stops the routing and is not taken for a missing one.
 */
const routingJournal = z.strictObject({
  version: z.literal(1),
  attempt: z.uuid(),
  site: z.strictObject({ id: z.string(), path: z.string(), url: z.string() }),
  /** As the Local app wrote them, before the first change of ours. */
  original: templates,
  before: templates,
  after: templates,
  /** Before the first change of ours. */
  priorState: localState,
});
type RoutingJournal = z.infer<typeof routingJournal>;

/**
 * Journal paths that are being worked on in this process.
 */
const changing = new Set<string>();

/**
 * Refuses a second piece of work on the same journal at once and doesn't queue it. Nothing is
 * awaited between the check and the add, so two calls can't both get in.
 */
async function alone<Result>(journal: string, work: () => Promise<Result>): Promise<Result> {
  if (changing.has(journal))
    throw new LocalPreparationError('This Local route is already changing.');
  changing.add(journal);
  try {
    return await work();
  } finally {
    changing.delete(journal);
  }
}

/**
 * Lets the website's address in the Local app show the prepared copy, which a closed server runs. What it has
 * changed is put back when it fails.
 */
export function routeContainedLocalWordPress(order: RoutingOrder): Promise<LocalRoute> {
  const journal = join(order.directory, 'routing.json');
  return alone(journal, async () => {
    const { signal } = order;
    try {
      // Stands outside the inner try because a failure here has left the website untouched, so
      // there is nothing to restore.
      const attempt = await prepareRoute(order, journal);
      try {
        await changeRoute(order, attempt);
      } catch (error) {
        // Called without alone, since this work already holds the lock and would be refused by it.
        // If restoring fails too, its error takes the place of the first.
        await restoreRoute(order, journal, attempt);
        throw error;
      }
      return { restore: () => alone(journal, () => restoreRoute(order, journal, attempt)) };
    } catch (error) {
      // After an abort the caller gets the abort's own reason, whatever error it led to on the
      // way.
      signal.throwIfAborted();
      if (error instanceof LocalPreparationError) throw error;
      throw new LocalPreparationError(
        'Local routing could not be completed. Saved configuration and website files were preserved.',
      );
    }
  });
}

/** Writes down what will change, and changes nothing yet. */
async function prepareRoute(order: RoutingOrder, journal: string): Promise<RoutingJournal> {
  const { site, socket, request, signal, admit } = order;
  signal.throwIfAborted();
  await admit();
  await checkPlaces(site, socket);
  await plainPreparationDirectory(order.directory);
  const before = await readTemplates(site.path);
  const earlier = await readJournal(journal);
  // Comparing texts works because placeOf and the journal's schema name the keys in the same
  // order.
  if (earlier && JSON.stringify(earlier.site) !== JSON.stringify(placeOf(site)))
    throw new LocalPreparationError('This route belongs to another Local site.');
  if (earlier && !isKnown(before, earlier))
    throw new LocalPreparationError(
      'Local configuration contains edits. Reconcile them before reconnecting the site.',
    );
  // An earlier journal wins, because the texts on disk may already be routed ones.
  const original = earlier?.original ?? unroutedTemplates(before, site.path);
  // Made from the original and not from what stands there now: a website routed to socket A has no
  // "fastcgi_pass php;" left to replace, yet it can be led to socket B this way.
  const after = routedTemplates(original, site.path, socket);
  // Also kept from the first routing. A website that was halted, routed and so started, then
  // routed again still counts as halted and will be left so by a restore.
  const priorState =
    earlier?.priorState ?? localState.safeParse(await siteStatus(site, request, signal)).data;
  if (!priorState)
    throw new LocalPreparationError(
      'Let Local finish its current operation before reconnecting this site.',
    );
  const attempt: RoutingJournal = {
    version: 1,
    attempt: randomUUID(),
    site: placeOf(site),
    original,
    before,
    after,
    priorState,
  };
  // Has to be on disk before the first change, since restoreRoute takes the original texts from
  // here.
  await atomicFile(journal, JSON.stringify(attempt));
  return attempt;
}

const placeOf = ({ id, path, url }: RoutedSite) => ({ id, path, url });

/**
 * The path is written into quoted settings, so it may hold no quote, line break, NUL or dollar,
 * which nginx would read as the start of a variable.
 */
async function checkPlaces({ id, path }: RoutedSite, socket: string) {
  const isSafe =
    /^[\w-]{1,200}$/.test(id) &&
    !/[\r\n\0"$]/.test(path) &&
    /^(?:\/private)?\/tmp\/trellane-local-php-[a-zA-Z0-9]+\/work\/php\.sock$/.test(socket);
  if (!isSafe || !(await standingAt(socket))?.isSocket())
    throw new LocalPreparationError('The contained Local listener could not be verified.');
  if (!(await standingAt(preparedFolder(path)))?.isDirectory())
    throw new LocalPreparationError('The Local candidate is linked.');
}

async function readJournal(journal: string): Promise<RoutingJournal | undefined> {
  try {
    return routingJournal.parse(await boundedJson(journal, 800_000));
  } catch (error) {
    // Only a missing file means that there was no earlier route. A damaged one must not pass for
    // that, or the original texts in it would be overwritten.
    if (hasCode(error, 'ENOENT')) return undefined;
    throw error;
  }
}

/** Whether nobody but this app and the Local app as it was has written the templates. */
const isKnown = (current: Templates, { original, before, after }: RoutingJournal) =>
  TEMPLATES.every((name) =>
    [original, before, after].some((known) => known[name] === current[name]),
  );

async function changeRoute(order: RoutingOrder, { before, after }: RoutingJournal) {
  const { site, request, signal, admit } = order;
  // The signal is looked at after admission, so an abort during that wait is noticed as well.
  const proceed = async () => {
    await admit();
    signal.throwIfAborted();
  };
  await proceed();
  // Local makes its settings from the templates when it starts a website, so the new texts take
  // effect with the start below.
  await bringSiteTo('halted', site, request, signal);
  const changed = 'Local configuration changed before routing.';
  for (const name of TEMPLATES) {
    await proceed();
    // Compares with the text read in prepareRoute, so an edit made since then is refused and not
    // lost.
    await replaceTemplate(site.path, name, { from: before, to: after, changed });
  }
  await proceed();
  await bringSiteTo('running', site, request, signal);
  // A withdrawal or abort during the start still makes the route fail and be undone.
  await proceed();
}

/** Has a time of its own, since whoever gave up the route still wants it undone. */
async function restoreRoute(
  { site, request }: RoutingOrder,
  journal: string,
  { attempt }: RoutingJournal,
) {
  const latest = await readJournal(journal);
  // A later route has written its own attempt, and restoring the older one would pull the website
  // away from it.
  if (latest?.attempt !== attempt)
    throw new LocalPreparationError('A newer Local route exists. It was preserved.');
  const current = await readTemplates(site.path);
  if (!isKnown(current, latest))
    throw new LocalPreparationError(
      'Local configuration was edited. Restore is paused to preserve those changes.',
    );
  await withTimeLimit(RESTORE_MILLISECONDS, undefined, async (ending) => {
    await bringSiteTo('halted', site, request, ending);
    const changed = 'Local configuration changed during restore.';
    // Works from a half-made change too: if nginx is already routed and php is not, both texts are
    // known, and replaceTemplate writes only the one that differs from the original.
    for (const name of TEMPLATES)
      await replaceTemplate(site.path, name, { from: current, to: latest.original, changed });
    if (latest.priorState === 'running') await bringSiteTo('running', site, request, ending);
  });
}
