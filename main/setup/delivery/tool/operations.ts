/*
 * Holds the table of everything a setup's agent can do, from reading the guide to activating the
 * workflow. The operations share a pattern: check that the setup is still at the revision the
 * agent read, do the slow work, check again, and only then save or answer. Requests to the cloud
 * carry that same revision through `call.sender`. Both 'activate-assessment' and 'verify' end in
 * `activate`, which is exported because the app also uses it without an agent.
 */
import { z } from 'zod';
import {
  deliverySetupRequests,
  localRoute,
  setupAssessment,
  stagingRoute,
} from '../../../../shared/cloud/index.ts';
import { withPermission } from '../../../ai/agent-tools/index.ts';
import { SafeToolError } from '../../../base/errors/index.ts';
import { standingAt } from '../../../base/files/index.ts';
import { ask } from '../../../cloud/call/index.ts';
import { hostingGuides, systemReference } from '../../../context/runtime-content/index.ts';
import { preparedFolder } from '../../../local/app/index.ts';
import { backupsOf } from '../backups.ts';
import { setupGuide, skillVersion } from '../guide.ts';
import { localSelection } from '../local-binding.ts';
import { LOCAL_STEPS } from './local-steps.ts';
import { type Operation, operation } from './operation.ts';
import type { SetupCall, SetupOptions } from './setup-call.ts';

const PREPARE = 'Prepare website workflow';
const GUIDE_USE =
  'Use the procedures as starting points. Adapt the transfer or import method within the confirmed scope when needed. Workflow activation verifies the current route and environments; it does not require a fresh full-site backup. Use a verified backup when an import operation consumes it. Follow the website’s backup policy before actual production changes.';

const revision = z.int().positive();
const path = z.string().min(1).max(4096);
const local = localSelection.optional();
/**
 * Taken from the shared cloud schemas, so that what the agent may send here and what the request
 * accepts cannot drift apart.
 */
const { outcome, criteria } = setupAssessment.shape;
const { documents, contextSignature } = deliverySetupRequests.saveDocuments.body.shape;

/** In the order in which the agent reads of them. */
export const OPERATIONS: Readonly<Record<string, Operation>> = {
  'adopt-source': operation(PREPARE, { revision, path, local }, async (call, args) => {
    const { sources, signal, orgId } = call.options;
    // Asked before anything is adopted and again in the callback, because finding the candidate
    // takes time.
    await call.undisturbed(args.revision);
    const site = { orgId, siteId: call.siteId };
    const source = await sources.adopt(site, args.path, signal, async (candidate) => {
      // The Local site is checked against the candidate that is about to be adopted, so a folder
      // that does not belong to the named site fails here.
      if (args.local) await call.local(args.local, candidate);
      await call.undisturbed(args.revision);
    });
    return { source };
  }),

  'record-assessment': operation(
    'Save setup checks',
    { revision, previousAssessmentId: z.uuid().nullable(), outcome, criteria, local },
    async (call, args) => {
      await call.unchanged(args.revision);
      // Stays undefined if the agent named no Local site, and the assessment is then saved without
      // a binding.
      const found = args.local && (await call.local(args.local));
      // Only the look at the Local site takes time between the first check and the request, so the
      // second check is needed only after it.
      if (found) await call.unchanged(args.revision);
      // The agent must state the assessment it knows as the previous one, or null; the field
      // cannot be left out. The skill version is added here and is not the agent's to choose.
      return ask(call.options.api, deliverySetupRequests.recordAssessment, {
        ...call.place,
        body: {
          ...call.sender(args.revision),
          previousAssessmentId: args.previousAssessmentId,
          assessment: {
            skillVersion,
            outcome: args.outcome,
            criteria: args.criteria,
            ...(found && { localBinding: found.binding }),
          },
        },
      });
    },
  ),

  'activate-assessment': operation(
    'Activate the assessed workflow',
    { revision, assessmentId: z.uuid() },
    async (call, args) => activate(call, args.revision, args.assessmentId),
  ),

  guide: operation(PREPARE, {}, async (call) => {
    // The guide depends on the route chosen in the setup, so it is put together from the present
    // context at each call.
    const context = await call.context();
    return { ...context, guide: `${setupGuide(context.setup.target.mode)}\n\n${GUIDE_USE}` };
  }),

  'staging-guide': operation(
    'Read staging setup instructions for this host',
    { provider: z.enum(hostingGuides) },
    async (call, { provider }) => {
      const { setup } = await call.context();
      if (!stagingRoute(setup.target.mode))
        throw new SafeToolError('This workflow setup does not use staging.');
      // The provider has passed the enum of known hosting guides, so the path can only name one of
      // these.
      const guide = `system-skills/brightfen-add-hosting/providers/${provider}/staging.md`;
      return { provider, path: guide, guide: systemReference(guide) };
    },
  ),

  status: operation(PREPARE, {}, async (call) => {
    // An active setup is answered by itself; otherwise the agent gets the whole context of the
    // draft.
    const setup = await call.active();
    return setup ? { setup } : call.context();
  }),

  'production-check': operation(
    'Check live website and source branch',
    { revision },
    async (call, args) => {
      await call.unchanged(args.revision);
      const findings = await preflight(call, args.revision);
      // The findings are worth something only for the setup they were made for. If it changed
      // during the check this throws, and they are dropped.
      await call.unchanged(args.revision);
      return findings;
    },
  ),

  source: operation(PREPARE, {}, async (call) => {
    // The result is not used; it is awaited so that a failure to read the setup stops the
    // operation before the source is looked up.
    await call.context();
    const { sources, orgId, signal } = call.options;
    return { source: await sources.status(orgId, call.siteId, signal) };
  }),

  'staging-workspace': operation(
    'Check and open selected staging workspace',
    { revision },
    async (call, args) => {
      const { setup } = await call.unchanged(args.revision);
      const { mode, stagingSiteId } = setup.target;
      // Needs both a staging route and a chosen website, as the mode can be set before a website
      // has been selected.
      if (!stagingRoute(mode) || !stagingSiteId) throw new SafeToolError(NO_STAGING);
      const granted = await ask(call.options.api, deliverySetupRequests.openStaging, {
        ...call.place,
        body: call.sender(args.revision),
      });
      return attached(call, granted, stagingSiteId);
    },
  ),

  'staging-connect': operation(
    'Verify and connect staging candidate',
    { revision, stagingSiteId: z.uuid(), environmentRevision: revision },
    async (call, args) => {
      // `environmentRevision` borrows the schema of `revision` because it is a positive whole
      // number too, but it is a separate value: only `args.revision` is compared with the setup.
      const { setup } = await call.unchanged(args.revision);
      const { stagingSiteId, environmentRevision } = args;
      if (!stagingRoute(setup.target.mode)) throw new SafeToolError(NO_STAGING);
      // The request is made inside the callback because `permitted`, which goes into its body, is
      // known only there.
      const granted = await withPermission(call.options, '', (permitted) =>
        ask(call.options.api, deliverySetupRequests.checkStaging, {
          ...call.place,
          body: { ...call.sender(args.revision), stagingSiteId, environmentRevision, permitted },
        }),
      );
      return attached(call, granted, stagingSiteId);
    },
  ),

  verify: operation('Verify and activate publishing workflow', { revision }, async (call, args) => {
    await call.undisturbed(args.revision);
    const { setup } = await call.context();
    // With an assessment saved the preflight is skipped, as `activate` then works from that
    // assessment.
    if (!setup.assessment) {
      const { source } = await preflight(call, args.revision);
      // Only a commit that is explicitly null stops here; an answer without any source goes on to
      // `activate`.
      if (source?.commit === null)
        throw new SafeToolError('Import the verified theme source before verifying this workflow.');
    }
    // Without an id `activate` takes whichever assessment it finds saved, and refuses if there is
    // none.
    return activate(call, args.revision);
  }),

  'local-place-source': LOCAL_STEPS['local-place-source'],

  local: operation(PREPARE, {}, async (call) => {
    const { localWordPress, signal } = call.options;
    const { website } = await call.context();
    const found = await localWordPress.discover({ id: call.siteId, url: website.url }, signal);
    // The path of this setup's own copy, or undefined if it has none. In that case no candidate is
    // marked as belonging to others.
    const own = await call.ownCopy();
    const candidates = await Promise.all(
      found.candidates.map(async (candidate) => {
        const { path } = candidate;
        // With an own copy at /a and candidates at /a and /b, only /b is examined. It is marked
        // only if a prepared folder stands in it, so an ordinary site of the person stays
        // unmarked.
        const isOthers = own !== undefined && path !== own;
        return isOthers && (await standingAt(preparedFolder(path)))
          ? { ...candidate, preparedByOthers: true }
          : candidate;
      }),
    );
    // Read once more after the search through the folders, so that a setup that can no longer be
    // read fails here instead of giving a list.
    await call.context();
    // The key exists only on marked candidates, so its presence is enough. The note for the agent
    // is then added to the one from Local, not put in its place.
    const hasOthers = candidates.some((candidate) => 'preparedByOthers' in candidate);
    return { ...found, candidates, note: hasOthers ? `${found.note} ${OTHERS_NOTE}` : found.note };
  }),

  backup: operation(
    PREPARE,
    { action: z.enum(['status', 'start', 'resume', 'refresh']), revision },
    async (call, { action, revision }) => {
      const { backups, signal, orgId } = call.options;
      // Drops the result of the check, since the callers below only need to know whether it threw.
      const admit = async () => void (await call.unchanged(revision));
      await admit();
      if (!backups)
        throw new SafeToolError('Verified website backups are unavailable on this computer.');
      const website = { orgId, siteId: call.siteId };
      // A refresh asks for a new backup, so it passes over any copy already there. For the other
      // three actions a known copy is enough, and even 'start' then downloads nothing.
      const [known] = action === 'refresh' ? [] : await backupsOf(backups, website, signal, admit);
      if (known) {
        const { capturedAt, workingDirectory, backupDirectory } = known;
        return {
          backupReady: true,
          ready: false,
          origin: 'ai-led-clone',
          saved: { capturedAt, workingDirectory, backupDirectory },
          note: 'Reusing the verified AI-led clone and separate backup. No download or preview was started. Local setup and workflow verification remain required.',
        };
      }
      const view = await backups.make({ ...website, action }, signal, admit);
      await admit();
      // `backupReady` needs both a finished job and a saved result; a job that is complete without
      // one is not reported as usable. `ready` stays false either way, because it speaks of the
      // whole setup and not of the backup.
      return {
        ...view,
        backupReady: view.job?.state === 'complete' && view.saved !== undefined,
        ready: false,
        note: 'The backup is separate from Local setup. Import, isolation, source binding and workflow verification remain required.',
      };
    },
  ),

  'local-create': LOCAL_STEPS['local-create'],
  'local-status': LOCAL_STEPS['local-status'],
  'local-environment': LOCAL_STEPS['local-environment'],
  'local-configure': LOCAL_STEPS['local-configure'],
  'local-verify': LOCAL_STEPS['local-verify'],
  'local-start': LOCAL_STEPS['local-start'],
  'local-prepare-files': LOCAL_STEPS['local-prepare-files'],
  'local-prepare-database': LOCAL_STEPS['local-prepare-database'],
  'local-retry-database': LOCAL_STEPS['local-retry-database'],

  'bind-source': operation('Connect website files', { revision, path }, async (call, args) => {
    const { sources, signal, orgId } = call.options;
    // Checked at once, and again through the callback given to `rebind`, so that work begun by
    // others in between is noticed.
    await call.undisturbed(args.revision);
    const source = await sources.rebind({ orgId, siteId: call.siteId }, args.path, signal, () =>
      call.undisturbed(args.revision),
    );
    return {
      source,
      ready: false,
      note: 'Source binding updated; runtime and workflow verification remain required.',
    };
  }),

  staging: operation(
    'Connect staging website',
    { revision, stagingSiteId: z.uuid() },
    async (call, args) =>
      withPermission(call.options, '', (permitted) =>
        ask(call.options.api, deliverySetupRequests.chooseStaging, {
          ...call.place,
          body: { ...call.sender(args.revision), stagingSiteId: args.stagingSiteId, permitted },
        }),
      ),
  ),

  documents: operation(
    'Prepare publishing instructions',
    { revision, contextSignature, documents },
    async (call, { revision: read, ...changes }) =>
      ask(call.options.api, deliverySetupRequests.saveDocuments, {
        ...call.place,
        body: { ...call.sender(read), ...changes },
      }),
  ),
};

const OTHERS_NOTE =
  'A candidate with preparedByOthers is the copy of another app profile, account or setup, which alone can start it: tell the person of it, and make a separate one with local-create.';
const NO_STAGING = 'Select the separate staging website in this setup first.';

/**
 * The revision the agent read is sent along, so the check is tied to that state of the setup.
 */
const preflight = (call: SetupCall, read: number) =>
  ask(call.options.api, deliverySetupRequests.preflight, {
    ...call.place,
    body: call.sender(read),
  });

/** Puts the saved assessment into force; with an id only that one. */
export async function activate(call: SetupCall<SetupOptions>, read: number, wantedId?: string) {
  // Asks little of its options, so it can run without an agent. It must come first: the assessment
  // read on the next line should belong to a setup that nobody else is working on.
  await call.undisturbed(read);
  const { assessment, target } = (await call.context()).setup;
  // If the agent read one assessment and another was recorded since, the ids differ and it has to
  // read the new one before it takes effect.
  if (!assessment || (wantedId && assessment.id !== wantedId))
    throw new SafeToolError('Read the current saved assessment before activating.');
  // Stops a local route without a binding, since there would be no website on which changes could
  // be tried first.
  if (localRoute(target.mode) && !assessment.localBinding)
    throw new SafeToolError(
      'This workflow begins on a local website, and the saved assessment names none. Prepare the local website and bind its source, then record the assessment again with local.',
    );
  if (assessment.localBinding) {
    // The saved binding is held against this computer as it is now, because the site may have
    // changed since the assessment. This takes time, hence the second check after it.
    await call.savedLocal(assessment.localBinding);
    await call.undisturbed(read);
  }
  return ask(call.options.api, deliverySetupRequests.activate, {
    ...call.place,
    body: { ...call.sender(read), assessmentId: assessment.id },
  });
}

/** The staging website becomes a second folder of the reply. */
async function attached(
  { options: { orgId, attachWebsite } }: SetupCall,
  granted: { workspaceId: string; siteId: string },
  expected: string,
) {
  // Compared before the folder is attached, so the reply cannot get the files of another website
  // or organization than the one it asked for.
  if (granted.workspaceId !== orgId || granted.siteId !== expected)
    throw new Error('The cloud service has opened another website than the one asked for.');
  return { ...granted, workspace: await attachWebsite(orgId, expected) };
}
