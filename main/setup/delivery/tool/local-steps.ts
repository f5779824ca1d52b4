/*
 * Turns each preparation step of a website's copy in the Local app into an operation of the setup
 * tool. `step` makes them all alike: it checks the route and this computer, admits the call,
 * gathers a backup or a source folder where the action needs one, and hands everything to
 * `provision`. The same `admit` check goes along, so the setup can be asked about again while the
 * work is under way.
 */
import { z } from 'zod';
import { localRoute } from '../../../../shared/cloud/index.ts';
import { SafeToolError } from '../../../base/errors/index.ts';
import type { LocalPreparationAction } from '../../../local/app/index.ts';
import { backupsOf } from '../backups.ts';
import { type Operation, operation } from './operation.ts';
import type { SetupCall } from './setup-call.ts';

/**
 * Has to stand above `LOCAL_STEPS`: `step` reads it while that table is built at load time, and a
 * constant declared further down could not be read yet.
 */
const revision = z.int().positive();
/**
 * Takes 'new' or a folder name such as 'bakery-trellane-0123456789ab': up to 40 lower-case
 * letters, digits or hyphens, the fixed middle, then exactly 12 hexadecimal digits. A path with
 * slashes or dots does not match.
 */
const localCopy = z
  .string()
  .regex(/^(?:new|[a-z0-9-]{1,40}-trellane-[0-9a-f]{12})$/)
  .optional()
  .describe(
    'Only after asking the person about the copies local-create named: the folder name of the Trellane copy they chose to reuse, or "new" for a separate copy.',
  );

/** These bring the live website's files or its database, so they need a proven copy of it. */
const NEED_BACKUP: readonly LocalPreparationAction[] = [
  'prepare-files',
  'prepare-database',
  'retry-database',
  'configure',
  'verify',
];

/** The steps of a website's own copy in the Local app, as the agent asks for them. */
export const LOCAL_STEPS = {
  'local-create': step('create', 'Create Local website', { localCopy }),
  'local-status': step('status', 'Check Local setup'),
  'local-environment': step('environment', 'Check Local services'),
  'local-configure': step('configure', 'Configure local WordPress'),
  'local-verify': step('verify', 'Check local website'),
  'local-start': step('start-runtime', 'Start local WordPress'),
  'local-prepare-files': step('prepare-files', 'Prepare website files'),
  'local-prepare-database': step('prepare-database', 'Import local database'),
  'local-retry-database': step('retry-database', 'Retry local database import'),
  'local-place-source': step('place-source', 'Place existing theme in Local', {
    theme: z.string(),
  }),
};

interface StepFields {
  /**
   * The fields of all steps together. Each step's strict schema admits only those it lists, so
   * `theme` arrives for 'place-source' alone.
   */
  revision: number;
  localCopy?: string;
  theme?: string;
}

function step(
  action: LocalPreparationAction,
  label: string,
  fields: z.ZodRawShape = {},
): Operation {
  return operation(label, { revision, ...fields }, async (call, args: StepFields) => {
    const { localWordPress, localFolder, person, orgId, signal } = call.options;
    const { userId } = person;
    const { setup, website } = await call.context();
    if (!localRoute(setup.target.mode))
      throw new SafeToolError('This workflow does not require a local WordPress site.');
    if (!localWordPress.provision)
      throw new SafeToolError(
        'Automatic Local creation is unavailable on this computer. Use the supported provider procedure.',
      );
    // These three are admitted as long as the setup is unchanged; every other action goes through
    // `undisturbed`, as it may touch what others work on.
    const isQuiet = ['create', 'status', 'environment'].includes(action);
    const admit = async () =>
      void (await (isQuiet ? call.unchanged(args.revision) : call.undisturbed(args.revision)));
    await admit();
    // Three outcomes: a start takes the copies if there are any and ignores a failure to get them,
    // an action in `NEED_BACKUP` fails without them, and for the rest this is false, which adds
    // nothing when spread below.
    const copies =
      action === 'start-runtime'
        ? // A finished website starts without one.
          await provenCopies(call, admit).catch(() => undefined)
        : NEED_BACKUP.includes(action) && (await provenCopies(call, admit));
    const source =
      action === 'place-source'
        ? { path: await boundSource(call, admit), theme: args.theme ?? '' }
        : undefined;
    const result = await localWordPress.provision(
      {
        root: localFolder,
        userId,
        orgId,
        setupId: setup.id,
        website: { id: call.siteId, url: website.url },
        action,
        ...(args.localCopy && { localCopy: args.localCopy }),
        ...copies,
        ...(source && { source }),
      },
      signal,
      admit,
      call.keepsRuntime(website),
    );
    // The work may have lasted long, so its result is returned only if the setup still admits it.
    await admit();
    return result;
  });
}

async function provenCopies({ options, siteId }: SetupCall, admit: () => Promise<void>) {
  const { backups, orgId, signal } = options;
  if (!backups) throw new SafeToolError('Verified backup import is unavailable on this computer.');
  // Takes the first copy of the list; an empty list leads to the error below.
  const [copy] = await backupsOf(backups, { orgId, siteId }, signal, admit);
  if (!copy)
    throw new SafeToolError(
      'This import helper needs a verified backup. Reuse the existing site or choose another import method in the setup guide.',
    );
  // Earlier copies are looked up only if the import asks for one by its job id.
  const earlierCopy = (jobId: string) => backups.earlier({ orgId, siteId }, jobId);
  return { copy, earlierCopy };
}

async function boundSource({ options, siteId }: SetupCall, admit: () => Promise<void>) {
  const found = await options.sources.status(options.orgId, siteId, options.signal);
  if (!found.bound)
    throw new SafeToolError(
      `${found.problem ?? 'The website’s files are not on this computer yet.'} The operation "checkout" of trellane_github gets them.`,
    );
  // Finding the source took time, so the setup is checked again before the path is used.
  await admit();
  return found.path;
}
