import { z } from 'zod';
import { admToolsRequests, hostingRequests } from '../../../shared/cloud/index.ts';
import { cloudErrorMessage } from '../../../shared/errors/index.ts';
import { pause } from '../../base/time-limit/index.ts';
import { type BrowserBridgeSession, isRetryable, wasDone } from '../../browser-bridge/index.ts';
import { ask } from '../../cloud/call/index.ts';
import { isMeant, NOT_MEANT } from './account-question.ts';
import type { ConnectorRun } from './connector.ts';
import { withRunLimits } from './limits.ts';
import { progressOf } from './progress.ts';

const observation = z.strictObject({
  stage: z.enum(['sign-in', 'api', 'unsupported']),
  tokenReady: z.boolean(),
  canActivate: z.boolean(),
  consentRequired: z.boolean(),
  canReveal: z.boolean(),
  canOpenApi: z.boolean(),
});
type Observation = z.infer<typeof observation>;
type Control = 'open-api' | 'activate-token' | 'reveal-token';

const MOST_OBSERVATIONS = 900;
const BETWEEN = 1000;
const STANDSTILL = 45_000;

/** Each phase has one sentence for whatever goes wrong in it. */
const FAILURES = {
  context: 'This workspace could not authorize ADM Tools.',
  browser: 'ADM Tools requires a matching Browser Bridge update. Connection is not ready yet.',
  signIn: 'Nobody has signed in to ADM Tools. Start the connection again, and sign in in Chrome.',
  pages: 'ADM Tools could not authorize this account. Retry the connection.',
  token: 'ADM Tools did not provide a usable token. Retry authorization.',
  saving: 'Authorization could not be confirmed. Check the connection before retrying.',
} as const;

/** A failure with a sentence of its own. */
class AdmToolsFailure extends Error {}

/**
 * Gets the API token of the person's ADM Tools account from its page, and hands it to the cloud. People sign in and
 * give their consent themselves.
 */
export async function connectAdmTools(run: ConnectorRun): Promise<void> {
  const { input, api, browserBridge, signal: stopped } = run;
  const place = { org: input.orgId, hosting: input.hostingId };
  const tell = progressOf(run);
  let phase: keyof typeof FAILURES = 'context';
  tell({ message: 'Checking browser connection…' });

  /** Before each step that changes something: the person may have lost the hosting meanwhile. */
  async function context(signal: AbortSignal) {
    const asked = ask(api, hostingRequests.connectionContext, place, { signal });
    const { host, connection } = await asked.catch((error) => {
      // What is silent then is our own service, not ADM Tools.
      if (phase === 'saving' || signal.aborted) throw error;
      throw new AdmToolsFailure(cloudErrorMessage(error, FAILURES.context));
    });
    if (host.provider !== 'adm-tools') throw new Error('This is another provider’s hosting.');
    return connection;
  }

  async function saveToken(browser: BrowserBridgeSession, signal: AbortSignal) {
    await context(signal);
    tell({
      status: 'running',
      browserWaiting: false,
      step: 1,
      completed: [0],
      message: 'Connecting ADM Tools…',
    });
    phase = 'token';
    const body = admToolsRequests.saveToken.body.parse(await browser.request('adm-tools-token'));
    await context(signal);
    phase = 'saving';
    const save = (more = {}) =>
      ask(api, admToolsRequests.saveToken, { ...place, body: { ...body, ...more } }, { signal });
    try {
      const answer = await save();
      if (!answer.connected) {
        phase = 'token';
        if (!(await isMeant(run, tell, signal, answer.question)))
          throw new AdmToolsFailure(NOT_MEANT);
        phase = 'saving';
        await save({ isMeant: true });
      }
    } finally {
      body.token = '';
    }
    const { api: saved } = await context(signal);
    if (!saved?.connectedAt) throw new Error('The authorization was not saved.');
  }

  try {
    await withRunLimits(stopped, async (signal, lost) => {
      await context(signal);
      phase = 'browser';
      const browser = await browserBridge.open(input, signal, lost, 'adm-tools', (isWaiting) =>
        tell(
          isWaiting
            ? { status: 'waiting', browserWaiting: true, message: 'Waiting for Browser Bridge' }
            : { status: 'running', browserWaiting: false, message: 'Opening ADM Tools…' },
        ),
      );
      const atSignIn = (isThere: boolean) => {
        phase = isThere ? 'signIn' : 'pages';
      };
      atSignIn(false);
      try {
        await reachToken({ browser, signal, tell, atSignIn, mayAct: () => context(signal) });
        await saveToken(browser, signal);
      } finally {
        await browser.close();
      }
    });
    tell({
      status: 'complete',
      step: 2,
      completed: [0, 1, 2],
      message: 'ADM Tools connected. Choose a website to continue.',
    });
  } catch (error) {
    tell({ browserWaiting: false, ...ending(error) });
  }

  function sentenceOf(error: unknown): string {
    if (error instanceof AdmToolsFailure) return error.message;
    // Before the browser is asked for anything, only our own service can have failed, which says why.
    return phase === 'context' ? cloudErrorMessage(error, FAILURES.context) : FAILURES[phase];
  }

  function ending(error: unknown) {
    if (!stopped.aborted)
      return {
        status: 'failed',
        message: sentenceOf(error),
      } as const;
    return {
      status: 'stopped',
      message:
        phase === 'saving'
          ? 'Stopped. Authorization may have been saved; check the connection before retrying.'
          : 'Connection stopped.',
    } as const;
  }
}

interface Search {
  browser: BrowserBridgeSession;
  signal: AbortSignal;
  tell: ReturnType<typeof progressOf>;
  /** Told with every page whether it waits for the person to sign in. */
  atSignIn: (isThere: boolean) => void;
  mayAct: () => Promise<unknown>;
}

/** Presses its way to the page on which the token is shown, and waits wherever the person has to do something. */
async function reachToken({ browser, signal, tell, atSignIn, mayAct }: Search) {
  let seen = '';
  let changedAt = Date.now();
  let isPressed = false;
  let isActivated = false;
  const stands = () => Date.now() - changedAt > STANDSTILL;

  for (let count = 0; count < MOST_OBSERVATIONS; count++) {
    if (count) await pause(BETWEEN, signal);
    const answer = await browser.request('inspect').catch((error) => {
      if (isRetryable(error) && !stands()) return undefined;
      throw new AdmToolsFailure('ADM Tools could not be checked. Retry the connection.');
    });
    if (answer === undefined) continue;
    const page = observation.parse(answer);
    atSignIn(page.stage === 'sign-in');
    const text = JSON.stringify(page);
    if (text !== seen) {
      seen = text;
      changedAt = Date.now();
      isPressed = false;
    }
    if (page.tokenReady && page.stage === 'api') return;
    if (page.stage === 'sign-in' || page.consentRequired) {
      // A person who takes their time is no standstill.
      changedAt = Date.now();
      tell({
        status: 'waiting',
        browserWaiting: false,
        message:
          page.stage === 'sign-in' ? 'Sign in to ADM Tools' : 'Authorize access in ADM Tools',
      });
      continue;
    }
    const action = controlOf(page);
    if (!action && page.stage === 'unsupported')
      throw new AdmToolsFailure(
        'ADM Tools changed its page. Automatic connection needs an update.',
      );
    // A second activation would replace the first token.
    if (action && !isPressed && !(action === 'activate-token' && isActivated)) {
      await mayAct();
      tell({
        status: 'running',
        browserWaiting: false,
        message: 'Preparing ADM Tools authorization…',
      });
      isPressed = true;
      if (action === 'activate-token') isActivated = true;
      // A page that has moved on at that moment shows by itself what came of it.
      await wasDone(browser.request('adm-tools-act', { action }));
    }
    if (stands())
      throw new AdmToolsFailure('ADM Tools did not finish authorization. Retry the connection.');
  }
  throw new AdmToolsFailure('ADM Tools sign-in timed out. Retry the connection.');
}

function controlOf(page: Observation): Control | undefined {
  if (page.canOpenApi) return 'open-api';
  if (page.canActivate) return 'activate-token';
  if (page.canReveal) return 'reveal-token';
  return undefined;
}
