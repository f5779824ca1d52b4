/*
 * Carries out the requested action on a site that `reservedSite` has just accepted. `takeStep`
 * chooses the work by the action, and whatever needs the site's PHP or database goes through
 * `withRuntime`, which looks the runtime up and hands it on. The result is laid over the answer
 * that `provision` prepared, so a `note` or `state` from here takes the place of the usual one.
 * Starting a website takes the longest way: the site is started in Local, its configuration is
 * checked, and only then is `startRuntime` called.
 */
import { join } from 'node:path';
import { standingAt } from '../../base/files/index.ts';
import {
  LocalPreparationError,
  type LocalPreparationResult,
  type LocalRuntimeEnvironment,
  type LocalSitePlace,
  localAuthority,
  localRuntime,
  preparedFolder,
} from '../app/index.ts';
import { withBegunCopy } from './begun-copy.ts';
import { type ConfigurationStep, configureLocalWordPress } from './configuration.ts';
import { journalFile } from './configuration-journal.ts';
import { checkLeave, type Leave } from './leave.ts';
import { prepareLocalDatabase } from './local-database.ts';
import { checkOwned, prepareLocalFiles } from './prepared-files.ts';
import type { Provisioning } from './provisioning.ts';
import { type ReservedSite, startReserved } from './reserved-site.ts';
import type { PreparationStep } from './step.ts';
import { placeLocalThemeSource } from './theme-placement.ts';

type RunningWebsite = NonNullable<LocalPreparationResult['localRuntime']>;

/**
 * It carries the call's `signal` and `admit` along, so that whoever runs the website can go on
 * asking whether it may.
 */
export interface RuntimeStart extends Leave {
  /** Holds the records of what runs. */
  directory: string;
  /** Whose it is, as `localAuthority` writes it. */
  authority: string;
  site: LocalSitePlace;
  runtime: LocalRuntimeEnvironment;
}

export interface StepParts {
  /** The folder of the programs that the Local app brings. */
  resources: string;
  /** Starts a program under a sandbox policy. */
  sandboxLauncher: string;
  /** Given only where the right to let a website run is asked for as long as it does. */
  startRuntime?: ((start: RuntimeStart) => Promise<RunningWebsite>) | undefined;
  /** Ends whatever runs from a site's folder. */
  stopRuntime: (sitePath: string) => Promise<void>;
}

/** What a step adds to the answer, in whose place its note stands. */
type StepOutcome = Partial<LocalPreparationResult>;

/** Does what the call asks for with the website's own site. */
export async function takeStep(
  parts: StepParts,
  provisioning: Provisioning,
  reserved: ReservedSite,
): Promise<StepOutcome> {
  const { request, leave, records } = provisioning;
  // The leave is spread into the step, which can therefore be passed to `checkLeave` itself.
  const step = { request, records, site: reserved.place, ...leave };
  switch (request.action) {
    // Nothing to add: the state, note and site that `provision` fills in are the whole answer.
    case 'create':
    case 'status':
      return {};
    // This and placing the source work on files alone, so neither looks for a runtime.
    case 'prepare-files':
      return prepareLocalFiles(await withBegunCopy(step));
    case 'place-source':
      return placeSource(parts, step);
    // Only these two have Local start a halted site. The other steps that need a runtime answer
    // with a note asking for it to be started.
    case 'start-runtime':
    case 'resume-runtime':
      return withRuntime(parts, provisioning, await started(provisioning, reserved), (whole) =>
        startWebsite(parts, whole),
      );
    // The work adds nothing, so the answer gains just the runtime that was found.
    case 'environment':
      return withRuntime(parts, provisioning, reserved, async () => ({}));
    case 'prepare-database':
    case 'retry-database':
      return withRuntime(parts, provisioning, reserved, async (whole) => {
        const { database, note } = await prepareLocalDatabase(await withBegunCopy(whole));
        // Spreading `false` adds no key, so the state stays "created" unless the database needs
        // attention.
        return { database, note, ...(database.state === 'attention' && { state: 'attention' }) };
      });
    case 'configure':
    case 'verify':
      return withRuntime(parts, provisioning, reserved, async (whole) => {
        const outcome = await configureLocalWordPress(await withBegunCopy(whole));
        // An outcome without a configuration is no exception here: its own note is kept and only
        // the state is changed.
        return { ...outcome, ...(!outcome.configuration && { state: 'attention' }) };
      });
  }
}

async function placeSource(parts: StepParts, step: PreparationStep): Promise<StepOutcome> {
  const { request, records, site, signal, admit } = step;
  // Checked before anything is stopped, so a call without a source doesn't take down a running
  // website.
  if (!request.source) throw new LocalPreparationError('Read the bound source before placing it.');
  // What runs from the site is ended before its theme files are replaced. Ownership and leave are
  // checked after that, directly before the placement, because stopping may take a while.
  await parts.stopRuntime(site.path);
  await checkOwned(step);
  await checkLeave(step);
  const source = await placeLocalThemeSource({
    directory: join(records, 'source-placement'),
    wordpress: preparedFolder(site.path),
    source: request.source.path,
    theme: request.source.theme,
    signal,
    admit,
  });
  // Both outcomes keep the state "created". A source that changed meanwhile doesn't undo the
  // placement; the note just asks for another one.
  return {
    source,
    note: source.sourceChangedAfterCopy
      ? 'The verified copy was placed and preserved, but the original source changed during the handoff. Repeat local-place-source to capture its current work before binding; do not delete either copy.'
      : 'The complete theme working copy is placed in Local. Original source and prior theme are preserved; bind and verify it before activation.',
  };
}

/**
 * The fresh listing replaces the old one, which still says "halted" and would have `withRuntime`
 * work from an outdated status.
 */
const started = async (provisioning: Provisioning, reserved: ReservedSite) =>
  reserved.listed.status === 'running'
    ? reserved
    : { ...reserved, listed: await startReserved(provisioning, reserved) };

/** Goes on with the site's own programs and database server, which only a running site has. */
async function withRuntime(
  { resources, sandboxLauncher }: StepParts,
  { home, request, records, leave, provider }: Provisioning,
  { place: site, listed }: ReservedSite,
  work: (step: ConfigurationStep) => Promise<StepOutcome>,
): Promise<StepOutcome> {
  // Any failure here becomes a missing runtime, even one caused by the call being ended, so the
  // leave is checked before that is reported. The note then depends on the status: for a running
  // site its services are in doubt, for any other it only has to be started.
  const runtime = await localRuntime(home, resources, listed, provider).catch(() => undefined);
  await checkLeave(leave);
  if (!runtime)
    return {
      state: 'attention',
      note:
        listed.status === 'running'
          ? 'This site’s selected PHP/database binaries or generated configuration could not be verified. Inspect its services in Local and retry local-environment. Do not substitute a binary or database from PATH.'
          : 'Start only this separate blank site in Local, then check local-environment again before importing data.',
    };
  const step = { request, records, site, runtime, provider, sandboxLauncher, ...leave };
  // The leave is checked again once the work is done, as a long step may outlast it.
  const outcome = await work(step);
  await checkLeave(leave);
  // The outcome is spread last, so a step can put its own value in place of the runtime found
  // here.
  return { runtime, ...outcome };
}

async function startWebsite(parts: StepParts, step: ConfigurationStep): Promise<StepOutcome> {
  const { request, records, site, runtime, signal, admit } = step;
  // Resuming takes the configuration for granted, while starting looks for its journal. A first
  // "start-runtime" without a journal therefore goes on as "verify" with the begun copy, and one
  // with a journal goes on as "resume-runtime".
  const isConfigured =
    request.action === 'resume-runtime' || (await standingAt(journalFile(records)));
  // A website that has its configuration needs no backup any more.
  const { request: read } = isConfigured ? step : await withBegunCopy(step);
  const { configuration, http } = await configureLocalWordPress({
    ...step,
    request: { ...read, action: isConfigured ? 'resume-runtime' : 'verify' },
  });
  await checkLeave(step);
  // Without `startRuntime` the call ends here, after the configuration was checked but before
  // anything is run. `provision` passes the message on as a note with the state "attention".
  if (!parts.startRuntime)
    throw new LocalPreparationError(
      'The Local runtime needs ongoing access verification from this setup conversation.',
    );
  // A configuration that could not be confirmed must not be run, so its absence stops the start.
  if (!configuration)
    throw new LocalPreparationError(
      'Configure and verify the Local copy before starting its runtime.',
    );
  // Comes last, when the site, its runtime and its configuration have all been confirmed. The
  // records of what runs get a folder of their own beside the website's other records.
  const localRuntime = await parts.startRuntime({
    directory: join(records, 'runtime'),
    authority: localAuthority(request),
    site,
    runtime,
    signal,
    admit,
  });
  // `http` is added only where the check returned it, so the answer doesn't carry an undefined
  // key.
  return {
    configuration,
    ...(http && { http }),
    localRuntime,
    note: 'The prepared WordPress copy is running through its Local URL with homepage and login checks passed. It remains contained while Trellane is open. Source placement and trusted workflow activation still need verification; this does not publish to production.',
  };
}
