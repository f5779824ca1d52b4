import { z } from 'zod';
import { domainName } from '../../../../shared/bridge/index.ts';
import { pause } from '../../../base/time-limit/index.ts';
import { type BrowserBridgeSession, isRetryable, wasDone } from '../../../browser-bridge/index.ts';
import type { progressOf } from '../progress.ts';
import { type ConnectorAction, connectorAction } from './actions.ts';

const accountPage = z.object({
  signedIn: z.boolean(),
  inList: z.boolean(),
  loading: z.boolean(),
  view: z.enum(['owned', 'collaborations', 'unknown']),
  domains: z.array(domainName).max(1000),
  actions: z.array(connectorAction),
});
type AccountPage = z.infer<typeof accountPage>;

const BETWEEN = 1500;
const SETTLED = 3000;
const STANDSTILL = 45_000;
const MOST_WEBSITES = 1000;
const MOST_NAVIGATIONS = 50;
const MOST_LANDINGS = 3;

interface Discovery {
  browser: BrowserBridgeSession;
  signal: AbortSignal;
  tell: ReturnType<typeof progressOf>;
  /** Fails when the hosting is not the person's any more. */
  checkpoint: () => Promise<unknown>;
  choose: (
    observation: { signedIn: boolean; section: string; discoveredCount: number },
    action: ConnectorAction,
  ) => Promise<ConnectorAction>;
}

/** No progress for so long means that something is wrong; a person's sign-in takes its time. */
class NavigationClock {
  private hasSignedIn = false;
  private actionAt = Date.now();

  observe(signedIn: boolean) {
    if (this.hasSignedIn) return;
    this.hasSignedIn = signedIn;
    this.acted();
  }
  acted() {
    this.actionAt = Date.now();
  }
  get expired() {
    return Date.now() - this.actionAt > STANDSTILL;
  }
}

interface Found {
  websites: string[];
  /** Each page was understood: one that should have websites and shows none may be built in another way by now. */
  isWhole: boolean;
}

/**
 * Reads an account's own websites page by page, and then those that others share with it. Every step fits the page
 * that is seen, the person's AI names it, and the page must be the same when it is taken.
 */
export async function discoverWebsites(options: Discovery): Promise<Found> {
  const { browser, signal, tell, checkpoint, choose } = options;
  const websites = new Set<string>();
  const counted = new Set<string>();
  const completed: number[] = [];
  const clock = new NavigationClock();
  let expected: 'owned' | 'collaborations' = 'owned';
  let navigations = 0;
  let landings = 0;
  let isAwaited = false;
  let stable = { text: '', since: Date.now() };
  let left = '';
  let isFurther = false;
  let isUnderstood = true;

  const unsettled = () => {
    stable = { text: '', since: Date.now() };
  };
  const wait = async (message: string) => {
    tell({ status: 'waiting', message });
    await pause(BETWEEN, signal);
  };
  const finish = (step: number) => {
    if (completed.includes(step)) return;
    completed.push(step);
    tell({ completed: [...completed] });
  };

  /** The one step that fits the page, if it is time for one. */
  function admitted(page: AccountPage): ConnectorAction | undefined {
    const { view, inList, domains, actions } = page;
    const isSettled = page.signedIn && !page.loading && Date.now() - stable.since >= SETTLED;
    const offersOwn = expected === 'owned' && actions.includes('websites');
    if (!isAwaited && isSettled && view !== expected && offersOwn) return 'websites';
    const key = keyOf(page);
    if (!isSettled || !inList || view !== expected || key === left) return;
    isAwaited = false;
    finish(0);
    if (counted.has(key))
      throw new Error(
        'SiteGround repeated an inventory page. Refresh the account before trying again.',
      );
    counted.add(key);
    for (const domain of domains) websites.add(domain);
    const isOneOfSeveral = isFurther || actions.includes('next-page');
    if (isOneOfSeveral && !domains.length) isUnderstood = false;
    if (websites.size > MOST_WEBSITES)
      throw new Error('This account exceeds the current discovery limit. Nothing was saved.');
    if (actions.includes('next-page')) return 'next-page';
    if (expected === 'collaborations') {
      finish(2);
      return 'save-inventory';
    }
    finish(1);
    if (!actions.includes('collaborations'))
      throw new Error('Could not check collaborations. Nothing was saved.');
    return 'collaborations';
  }

  for (;;) {
    signal.throwIfAborted();
    const seen = await browser.request('inspect').catch((error) => {
      if (!isRetryable(error)) throw error;
      if (clock.expired)
        throw new Error(
          'Trellane could not read the SiteGround page through the extension. Retry the connection.',
        );
    });
    if (seen === undefined) {
      unsettled();
      await wait('Waiting for SiteGround to finish navigating…');
      continue;
    }
    const page = accountPage.parse(seen);
    const text = JSON.stringify(page);
    clock.observe(page.signedIn);
    if (text !== stable.text) stable = { text, since: Date.now() };
    const action = admitted(page);
    if (!action) {
      if ((isAwaited || page.signedIn) && clock.expired)
        throw new Error(
          'SiteGround did not show the next expected account page. No inventory was saved.',
        );
      await wait(
        page.signedIn
          ? 'Waiting for the account list to finish loading…'
          : 'Sign in to SiteGround. Trellane will continue automatically.',
      );
      continue;
    }

    if (++navigations > MOST_NAVIGATIONS)
      throw new Error('Account discovery exceeded its page limit. No inventory was saved.');
    const isEnd = action === 'save-inventory';
    const message = isEnd
      ? 'Saving the hosting account inventory…'
      : 'Discovering websites available through your hosting account…';
    tell({ status: 'running', step: isEnd ? 3 : expected === 'owned' ? 1 : 2, message });
    const { signedIn, view: section } = page;
    const chosen = await choose({ signedIn, section, discoveredCount: websites.size }, action);
    await checkpoint();
    if (chosen === 'stop')
      throw new Error('The connector could not continue safely. No inventory was saved.');
    const now = JSON.stringify(accountPage.parse(await browser.request('inspect')));
    if (now !== text) {
      const isLanding =
        action === 'websites' && section === 'unknown' && !page.inList && !page.domains.length;
      if (!isLanding || counted.size || landings >= MOST_LANDINGS)
        throw new Error(
          'The SiteGround page changed during discovery. Retry to read a fresh inventory.',
        );
      landings++;
      unsettled();
      await wait('Waiting for SiteGround to finish loading…');
      continue;
    }
    await checkpoint();
    if (isEnd)
      return { websites: [...websites].sort(), isWhole: isUnderstood && websites.size > 0 };
    left = keyOf(page);
    isFurther = action === 'next-page';
    if (action === 'collaborations') {
      expected = 'collaborations';
      tell({ status: 'running', step: 2, message });
    }
    // A page that moves on at that moment has taken the press.
    await wasDone(browser.request('siteground-act', { action }));
    isAwaited = true;
    clock.acted();
    stable.since = Date.now();
    await pause(BETWEEN, signal);
  }
}

const keyOf = ({ view, domains }: AccountPage) => `${view}:${[...domains].sort().join()}`;
