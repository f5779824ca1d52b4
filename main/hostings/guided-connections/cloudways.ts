/*
 * Connects a Cloudways account in three stages: authorization, choice of the application, and the
 * check of SSH and WordPress. `connect` takes them in order and `finishStage` counts them. A grant
 * with a public key first goes through `authorize` and `makeToken`, which work the pages in the
 * browser; a grant without one leads straight to the applications. Errors travel up to one
 * `catch`, which takes its words from `failure` unless the error has its own, so `failure` has to
 * be set before the step it describes. A run that does not reach the end cancels its hand-off.
 */
import { z } from 'zod';
import {
  type CloudwaysApplication,
  type CloudwaysGrant,
  cloudwaysRequests,
  sealedToken,
} from '../../../shared/cloud/index.ts';
import { cloudErrorMessage } from '../../../shared/errors/index.ts';
import { pause } from '../../base/time-limit/index.ts';
import { type BrowserBridgeSession, isRetryable, wasDone } from '../../browser-bridge/index.ts';
import { ask, tell as send } from '../../cloud/call/index.ts';
import { isMeant, NOT_MEANT } from './account-question.ts';
import type { ConnectorRun } from './connector.ts';
import { withRunLimits } from './limits.ts';
import { progressOf } from './progress.ts';

/**
 * A stage or field that is not listed here makes the parse throw, which ends the run with the
 * sentence then in `failure`.
 */
const observation = z.strictObject({
  stage: z.enum([
    'sign-in',
    'dashboard',
    'api-integration-disabled',
    'api-integration-available',
    'api',
    'token-form',
    'token-created',
    'unsupported',
  ]),
  canOpenForm: z.boolean(),
});
type Stage = z.infer<typeof observation>['stage'];

const SECOND = 1000;
const EXPIRED = 'The Cloudways setup expired.';

/** What a person reads when the server takes no SSH sign-in for the application. */
const ACCESS_MESSAGES = {
  'tool-unavailable':
    'Cloudways did not offer the required SSH key operations for this authorization.',
  'ssh-disabled': 'SSH access is disabled for this Cloudways application.',
  'credential-unavailable':
    'Trellane could not identify a single application SSH credential in Cloudways.',
  'application-changed': 'The selected Cloudways application details changed during setup.',
} as const;

/** An end that is nobody's fault, with its own sentence. */
class CloudwaysEnd extends Error {}

/**
 * Lets the cloud into a Cloudways account: the extension makes a token that only reads and seals it, so that neither
 * the app nor an AI ever sees it. The website itself is proved with the key that a person has placed.
 */
export async function connectCloudways(run: ConnectorRun): Promise<void> {
  const { input, api, signal: stopped } = run;
  const place = { org: input.orgId, hosting: input.hostingId };
  const ofRun = { ...place, body: { runId: input.runId } };
  const tell = progressOf(run);
  // Each finished stage adds its own index, so the list grows from empty to 0, then 0 and 1, and
  // its length is the step under way.
  const completed: number[] = [];
  /** Whatever goes wrong in a stage is told in the stage's own words. */
  let failure = 'Cloudways API setup is unavailable in this build.';
  let isExpired = false;
  const finishStage = () => {
    completed.push(completed.length);
  };
  // The list is copied because `finishStage` goes on changing it after the report.
  const report = (status: 'running' | 'waiting', message: string, more = {}) =>
    tell({ status, message, step: completed.length, completed: [...completed], ...more });

  async function connect(signal: AbortSignal, lost: () => void) {
    const grant = await ask(api, cloudwaysRequests.open, ofRun, {
      timeout: 52 * SECOND,
      signal,
    }).catch((error) => {
      // Here the cloud's own reason may take the place of the sentence; the later stages keep
      // theirs.
      failure = cloudErrorMessage(error, failure);
      throw error;
    });
    if (grant.expiresAt <= Date.now()) throw new Error(EXPIRED);
    // A grant that reuses an earlier authorization has no key, and the stage counts as finished
    // without a browser.
    if ('publicKey' in grant) await authorize(grant, signal, lost);
    finishStage();

    failure =
      'Trellane could not discover WordPress applications with this Cloudways authorization.';
    report('running', 'Finding Cloudways applications…');
    const applicationId = await chosen(await applicationsOf(signal), signal);
    failure = 'Trellane could not save the selected Cloudways application.';
    await ask(
      api,
      cloudwaysRequests.select,
      { ...place, body: { ...ofRun.body, applicationId } },
      { signal },
    );
    finishStage();

    failure = 'Trellane could not check the Cloudways application for SSH access.';
    report('running', 'Checking Cloudways application SSH access…', NOTHING_TO_CHOOSE);
    const { result } = await ask(api, cloudwaysRequests.sshReadiness, ofRun, {
      timeout: 52 * SECOND,
      signal,
    });
    if (result !== 'ready') throw new CloudwaysEnd(ACCESS_MESSAGES[result]);
    failure = 'Trellane could not verify WordPress with the selected application key.';
    report('running', 'Verifying the selected WordPress website…');
    const { verified } = await ask(api, cloudwaysRequests.verifyWebsite, ofRun, {
      timeout: 110 * SECOND,
      signal,
    });
    if (!verified)
      throw new CloudwaysEnd(
        'Cloudways API access is saved. This website has no verified application key.',
      );
    finishStage();
  }

  // The first request goes without `isMeant`. If it brings a question instead of applications, the
  // person answers it, and a yes is sent along with a second request.
  async function applicationsOf(signal: AbortSignal): Promise<readonly CloudwaysApplication[]> {
    const find = (more = {}) =>
      ask(
        api,
        cloudwaysRequests.applications,
        { ...place, body: { ...ofRun.body, ...more } },
        { timeout: 52 * SECOND, signal },
      );
    const found = await find();
    if ('applications' in found) return found.applications;
    if (!(await isMeant(run, tell, signal, found.question))) {
      // The next run asks the browser again, and not the account that was not meant.
      await send(api, cloudwaysRequests.disconnect, place).catch(() => {});
      throw new CloudwaysEnd(NOT_MEANT);
    }
    const meant = await find({ isMeant: true });
    // A second question is not put to the person: it becomes an empty list, which `chosen` turns
    // into the sentence about no applications.
    return 'applications' in meant ? meant.applications : [];
  }

  async function authorize(grant: CloudwaysGrant, signal: AbortSignal, lost: () => void) {
    failure = 'Trellane could not open Cloudways in Browser Bridge.';
    const choice = { provider: 'cloudways', handoff: grant } as const;
    const browser = await run.browserBridge.open(input, signal, lost, choice, (browserWaiting) =>
      browserWaiting
        ? report('waiting', 'Waiting for Browser Bridge.', { browserWaiting })
        : report('running', 'Opening Cloudways…', { browserWaiting }),
    );
    try {
      failure = 'Trellane could not verify the Cloudways authorization page.';
      await makeToken({
        browser,
        signal,
        report,
        until: grant.expiresAt,
        // `makeToken` calls this once it is at the form, so that errors from then on are told as a
        // matter of the token settings and not of the page.
        inForm() {
          failure = 'Trellane could not verify the one-day Limited Access token settings.';
        },
      });
      failure = 'Trellane could not save the Cloudways authorization.';
      const { envelope } = z
        .strictObject({ envelope: sealedToken })
        .parse(await browser.request('cloudways-token'));
      // The envelope is passed on to the cloud unopened; here its `grantId` is compared, and one
      // from another run is held back.
      if (envelope.grantId !== grant.id) throw new Error('The token was sealed for another run.');
      await ask(
        api,
        cloudwaysRequests.saveToken,
        { ...place, body: { ...ofRun.body, envelope } },
        { signal },
      );
    } finally {
      await browser.close();
    }
  }

  async function chosen(applications: readonly CloudwaysApplication[], signal: AbortSignal) {
    const [first, ...others] = applications;
    if (!first)
      throw new CloudwaysEnd(
        'Cloudways returned no WordPress applications for this authorization.',
      );
    if (!others.length) return first.id;
    const choiceLabels = Object.fromEntries(applications.map((one) => [one.id, labelOf(one)]));
    // Ids that look like integers come out in rising order, whatever the order of the cloud: 12
    // and 3 are offered as 3 and 12.
    const choices = Object.keys(choiceLabels);
    // The choice is opened before it is reported, so that a quick answer finds it open.
    const choice = run.select(choices, signal);
    report('waiting', 'Cloudways returned several WordPress applications.', {
      choices,
      choiceLabels,
    });
    return choice;
  }

  let isConnected = false;
  try {
    report('running', 'Checking Cloudways setup…');
    await withRunLimits(stopped, async (signal, lost) => {
      // A timeout can make the request under way fail, and without this note the person would read
      // the failure of that stage instead of the expiry.
      signal.addEventListener('abort', () => {
        isExpired = signal.reason?.name === 'TimeoutError';
      });
      await connect(signal, lost);
    });
    isConnected = true;
    tell({
      status: 'complete',
      message: 'Cloudways is connected. WordPress access is verified.',
      step: completed.length,
      completed,
    });
  } catch (error) {
    // The expiry wins over an end with its own sentence, and that over the sentence of the stage.
    // A stopped run, tested below, outranks all three.
    const message = isExpired ? EXPIRED : error instanceof CloudwaysEnd ? error.message : failure;
    tell({
      ...NOTHING_TO_CHOOSE,
      step: completed.length,
      completed: [...completed],
      ...(stopped.aborted
        ? { status: 'stopped', message: 'Connection stopped.' }
        : { status: 'failed', message }),
    });
  } finally {
    // Sent without `signal`, which may be aborted by now. Its failure is dropped, because the
    // ending has already been told.
    if (!isConnected) await send(api, cloudwaysRequests.cancel, ofRun).catch(() => {});
  }
}

const NOTHING_TO_CHOOSE = { choices: undefined, choiceLabels: undefined };

const labelOf = ({ label, hostname, serverLabel }: CloudwaysApplication) =>
  [label, hostname, serverLabel].filter(Boolean).join(' · ');

interface TokenSearch {
  browser: BrowserBridgeSession;
  signal: AbortSignal;
  report: (status: 'running' | 'waiting', message: string) => void;
  until: number;
  inForm: () => void;
}

/** The way to the form, each step of which is taken once: whoever is led back there has another page before them. */
const WAY: Partial<Record<Stage, string>> = {
  dashboard: 'open-profile-menu',
  'api-integration-available': 'open-api-integration',
  api: 'open-token-form',
};

/** Leads to the page of API tokens, and has one made there. */
async function makeToken({ browser, signal, report, until, inForm }: TokenSearch) {
  const taken = new Set<string>();
  // The last page on which no button of `WAY` was pressed. It keeps a page that stays from being
  // reported again every second.
  let last: Stage | undefined;
  let isSubmitted = false;
  while (Date.now() < until) {
    const answer = await browser.request('inspect').catch((error) => {
      // A retryable error leaves `answer` undefined, so the loop waits a second and reads again
      // until the deadline.
      if (!isRetryable(error)) throw error;
    });
    if (answer === undefined) {
      await pause(SECOND, signal);
      continue;
    }
    const { stage, canOpenForm } = observation.parse(answer);
    if (stage === 'api-integration-disabled')
      throw new CloudwaysEnd(
        'Cloudways has disabled API Integration for this account. An account owner can authorize this connection.',
      );
    // A created token that is seen before this run has submitted the form does not count: it
    // cannot be the one of this run.
    if (stage === 'token-created' && isSubmitted) return;
    const action = stage === 'api' && !canOpenForm ? undefined : WAY[stage];
    if (action && !taken.has(action)) {
      // A press that is not known to be done stays untaken and may be tried again after a second;
      // one that is done is followed by a reading at once.
      if (await wasDone(browser.request('cloudways-act', { action }))) taken.add(action);
      else await pause(SECOND, signal);
      continue;
    }
    const isNew = stage !== last;
    last = stage;
    // The form counts when this run has opened it itself; a browser that stands at a form from the
    // start is waited for.
    if (stage === 'token-form' && taken.has('open-token-form') && !isSubmitted) {
      inForm();
      if (isNew) report('running', 'Setting up limited Cloudways API access…');
      const { submitted } = z
        .strictObject({ submitted: z.boolean() })
        .parse(await browser.request('cloudways-act', { action: 'configure-token' }));
      // With `false` the form is tried again after the short pause, if it is still there.
      isSubmitted = submitted;
      await pause(200, signal);
      continue;
    }
    if (isNew)
      report(
        'waiting',
        stage === 'sign-in'
          ? 'Cloudways is waiting for browser authentication.'
          : 'Trellane is checking for the Cloudways authorization page.',
      );
    await pause(SECOND, signal);
  }
  throw new CloudwaysEnd(EXPIRED);
}
