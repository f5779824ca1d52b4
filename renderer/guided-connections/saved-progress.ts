/*
 * Works out which steps of connecting a hosting are done, failed or pending, from saved data and a
 * few live facts. hostingProgress picks the function that fits the provider. That function lists
 * its steps in order, each with its own test for done, and names at most one failure. chain then
 * turns both into a Progress, placing the failure at the first step that is not done. Nothing is
 * kept between calls, so the result follows the given facts alone.
 */
import type { HostingChatProgress } from '../../shared/bridge/index.ts';
import type { Hosting, Website } from '../../shared/cloud/index.ts';
import { hostingProviders, providerOf } from '../../shared/hosting-providers.ts';
import type { LabelKey } from '../../shared/texts/index.ts';
import { wayToConnect } from '../this-computer/index.ts';
import type { Step } from './run-steps.ts';

export interface Progress {
  steps: Step[];
  /** Why the first step that is not done has failed. */
  error?: LabelKey;
  /**
   * Text to show as it stands, whereas error is a label that still needs translating.
   */
  errorText?: string;
}

/**
 * A step before chain gives it a status. Each done is judged by itself, so a later step can be
 * done while an earlier one is not.
 */
interface Known {
  label: LabelKey;
  done: boolean;
  count?: Step['count'];
}
type Failure = Pick<Progress, 'error' | 'errorText'> | undefined;

type KnownWebsite = Pick<Website, 'status' | 'verification' | 'last_check_error'>;
export interface KnownHosting {
  hosting: Hosting;
  websites: readonly KnownWebsite[];
  /** Of a Cloudways account. */
  account: { available: boolean; authorized: boolean };
  /** How far the person's AI has come in a GoDaddy account. */
  live: HostingChatProgress | null;
}

/**
 * Both are needed: a verified website without WordPress does not count, nor does one where
 * WordPress was found but whose status is something else.
 */
const hasWordPress = ({ status, verification }: KnownWebsite) =>
  status === 'verified' && Boolean(verification.wordpress);

/**
 * Without websites there is no count, so a step never reads as none of none. With three websites
 * of which two pass, it is done 2, total 3.
 */
const counted = (websites: readonly KnownWebsite[], isDone: (website: KnownWebsite) => boolean) =>
  websites.length ? { done: websites.filter(isDone).length, total: websites.length } : undefined;

/**
 * One working website completes the step, while the count still tells of the rest: 1 of 3 is done.
 */
const wordPressStep = (label: LabelKey, websites: readonly KnownWebsite[]): Known => ({
  label,
  done: websites.some(hasWordPress),
  count: counted(websites, hasWordPress),
});

/** The first thing that went wrong with a website, as long as none works. */
function websiteFailure(websites: readonly KnownWebsite[]): Failure {
  // One working website silences the errors of all others.
  if (websites.some(hasWordPress)) return;
  for (const { last_check_error, verification } of websites) {
    // The error of the last check goes first, and an empty one falls through to that of the
    // verification. The first website in the list that has either decides.
    const errorText = last_check_error || verification.error;
    if (errorText) return { errorText };
  }
}

/**
 * With done flags true, false, true and a failure, the steps become done, failed, done; without a
 * failure the middle one is pending.
 */
function chain(steps: readonly Known[], failure: Failure): Progress {
  const next = steps.findIndex(({ done }) => !done);
  // findIndex gives -1 once all steps are done, and the failure is then dropped, as no step is
  // left to carry it.
  const isFailed = failure !== undefined && next >= 0;
  return {
    steps: steps.map(({ done, ...step }, index) => ({
      ...step,
      status: done ? 'done' : isFailed && index === next ? 'failed' : 'pending',
    })),
    ...(isFailed && failure),
  };
}

/** How far a hosting is connected, by what is saved of it. */
export function hostingProgress(known: KnownHosting): Progress {
  const { hosting } = known;
  // What is connected already may have been so from another computer.
  if (wayToConnect(hosting.provider) === 'by-hand' && hosting.status !== 'verified')
    return serverProgress(known);
  switch (providerOf(hosting.provider).family) {
    case 'siteground':
      return siteGroundProgress(hosting);
    case 'adm-tools':
      return admProgress(known);
    case 'cloudways':
      return cloudwaysProgress(known);
    case 'godaddy':
      // Saved SSH details mean that the server was set up directly, so its steps are shown in
      // place of those led by the conversation.
      return hosting.connection.ssh ? serverProgress(known) : goDaddyProgress(known);
    default:
      return serverProgress(known);
  }
}

function siteGroundProgress({ connection }: Hosting) {
  const { sitegroundInventory, sitegroundAccess } = connection;
  const servers = Object.values(sitegroundAccess?.servers ?? {});
  // Matched by position with the labels of the provider, so both must keep the same order. The
  // inventory settles the first four steps at once, and the servers the next three. A label beyond
  // these seven would stay pending.
  const done = [
    ...Array(4).fill(sitegroundInventory !== undefined),
    servers.length > 0,
    servers.some(({ fingerprint, verifiedAt }) => fingerprint || verifiedAt),
    servers.some(({ verifiedAt }) => verifiedAt),
  ];
  return chain(
    hostingProviders.siteground.steps.map((label, index) => ({
      label,
      done: Boolean(done[index]),
    })),
    undefined,
  );
}

function admProgress({ hosting, websites }: KnownHosting) {
  const { api, admHostKeys = {} } = hosting.connection;
  const isVerified = ({ status }: KnownWebsite) => status === 'verified';
  // An account that is connected but lists no services outranks website errors. The token step is
  // done by then, so this failure lands on the step for accounts. Server access can be done
  // through a host key alone, even while its count shows no verified website.
  return chain(
    [
      { label: 'connections.stepApiToken', done: Boolean(api?.connectedAt) },
      { label: 'connections.stepAccountsFound', done: Boolean(api?.services.length) },
      {
        label: 'connections.stepWebsitesFound',
        done: Boolean(api?.websites.length || websites.length),
      },
      {
        label: 'connections.stepServerAccess',
        done:
          Object.values(admHostKeys).some(({ verifiedAt }) => verifiedAt) ||
          websites.some(isVerified),
        count: counted(websites, isVerified),
      },
      wordPressStep('connections.stepWordPressVerified', websites),
    ],
    api?.connectedAt && !api.services.length
      ? { error: 'connections.stepErrorNoAccounts' }
      : websiteFailure(websites),
  );
}

function cloudwaysProgress({ websites, account }: KnownHosting) {
  // Labels are taken by position, so the order in hostingProviders must stay authorization,
  // application, verification.
  const [authorization, application, verification] = hostingProviders.cloudways.steps;
  return chain(
    [
      { label: authorization, done: account.authorized },
      { label: application, done: websites.length > 0 },
      wordPressStep(verification, websites),
    ],
    account.available
      ? websiteFailure(websites)
      : { error: 'connections.stepErrorCloudwaysUnavailable' },
  );
}

function goDaddyProgress({ hosting, websites, live }: KnownHosting) {
  // Each later fact implies the earlier ones, so steps stay done when no live progress is known.
  // One server with a fingerprint but no verifiedAt completes everything up to the installed key
  // and leaves the test open.
  const servers = Object.values(hosting.connection.godaddy?.servers ?? {});
  const isTested = servers.some(({ verifiedAt }) => verifiedAt);
  const isInstalled = isTested || servers.some(({ fingerprint }) => fingerprint);
  const isOpen = servers.length > 0 || Boolean(live?.cpanelOpen);
  const isFound = isOpen || websites.length > 0 || Boolean(live?.hostingFound);
  return chain(
    [
      { label: 'connections.stepSignInGoDaddy', done: isFound || Boolean(live?.signedIn) },
      { label: 'connections.stepFindHosting', done: isFound },
      { label: 'connections.stepOpenCpanel', done: isOpen },
      { label: 'connections.stepInstallKey', done: isInstalled },
      { label: 'connections.stepTestServer', done: isTested },
      wordPressStep('connections.stepVerifyWordPress', websites),
    ],
    websiteFailure(websites),
  );
}

function serverProgress({ hosting, websites }: KnownHosting) {
  const { ssh, customDiscovery } = hosting.connection;
  const { status, error } = customDiscovery?.current ?? {};
  // A failed discovery is told only while no website exists; after that, the errors of the
  // websites count. Either one shows at the first open step, whichever that is.
  return chain(
    [
      { label: 'connections.stepServerDetails', done: ssh !== undefined },
      { label: 'connections.stepAccessKey', done: Boolean(ssh?.publicKey) },
      { label: 'connections.stepServerIdentity', done: Boolean(ssh?.fingerprint) },
      { label: 'connections.stepServerAccess', done: Boolean(ssh?.verifiedAt) },
      { label: 'connections.stepWebsiteAdded', done: websites.length > 0 },
      wordPressStep('connections.stepWordPressVerified', websites),
    ],
    status === 'failed' && error && !websites.length
      ? { errorText: error }
      : websiteFailure(websites),
  );
}
