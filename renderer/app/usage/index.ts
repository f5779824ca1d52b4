import { PRODUCTION_ORIGIN } from '../../../shared/product.ts';
import {
  parseUsageEvent,
  type UsageEvent,
  type UsageScreen,
  type UsageSurface,
} from '../../../shared/usage.ts';
import type { Page } from '../../routes/index.ts';
import { controlUsageEvent } from './controls.ts';

const MOST_WAITING = 30;
const MOST_CHARACTERS = 100;
const CONTROLS = 'button, a, [role="button"], input[type="submit"]';

/** Of every other page nothing is counted. */
const SCREENS: { [Name in Page | 'account']?: UsageScreen } = {
  chat: 'workspace',
  websites: 'websites',
  'website-settings': 'website_settings',
  hostings: 'hostings',
  'hosting-connection': 'hosting_connection',
  library: 'library',
  schedules: 'schedules',
  actions: 'actions',
  'site-actions': 'actions',
  team: 'team',
  settings: 'settings',
  account: 'account',
};

export interface UsageAnalytics {
  screen(page: Page | 'account'): void;
  stop(): void;
}

/** Counts screens and presses for the service, in its own words alone. Nothing of a person or their work is in them. */
export function startUsageAnalytics(surface: UsageSurface): UsageAnalytics {
  let current: UsageScreen | undefined;
  let stopped = false;
  let isReady = false;
  let waiting: UsageEvent[] = [];
  let channel: MessageChannel | undefined;
  const frame = createFrame(surface);

  function emit(event: unknown) {
    const checked = parseUsageEvent(event);
    if (!checked || stopped || wantsPrivacy()) return;
    if (isReady) channel?.port1.postMessage(checked);
    else if (waiting.length < MOST_WAITING) waiting.push(checked);
  }

  function onClick({ target }: Event) {
    if (!current || !(target instanceof Element)) return;
    const control = target.closest(CONTROLS);
    if (!control || control.hasAttribute('disabled')) return;
    if (control.getAttribute('aria-disabled') === 'true') return;
    // A button that can be busy also holds the words for that, out of sight.
    const shown = control.querySelector('.kit-busy-text > :first-child') ?? control;
    const label = control.getAttribute('aria-label') ?? shown.textContent ?? '';
    const words = label.trim().slice(0, MOST_CHARACTERS);
    emit(controlUsageEvent(surface, current, words, control.localName === 'a'));
  }

  function onSubmit() {
    if (!current) return;
    const event = 'trellane_action';
    emit({ schema: 1, event, surface, screen: current, action: 'submit_form' });
  }

  function onLoad() {
    // The page was left or loaded anew: whoever is there now was not asked.
    if (channel) return stop();
    channel = new MessageChannel();
    const { port1, port2 } = channel;
    port1.onmessage = ({ data }) => {
      if (data !== 'trellane-usage-ready' || stopped || isReady) return;
      isReady = true;
      for (const event of waiting) port1.postMessage(event);
      waiting = [];
      port1.onmessage = null;
    };
    // A page without an origin of its own can't be named.
    frame.contentWindow?.postMessage('trellane-usage-connect', '*', [port2]);
  }

  function stop() {
    stopped = true;
    waiting = [];
    channel?.port1.close();
    channel?.port2.close();
    frame.remove();
    document.removeEventListener('click', onClick, true);
    document.removeEventListener('submit', onSubmit, true);
  }

  if (!wantsPrivacy()) {
    frame.addEventListener('load', onLoad);
    document.body.append(frame);
    document.addEventListener('click', onClick, true);
    document.addEventListener('submit', onSubmit, true);
  }

  return {
    screen(page) {
      const screen = Object.hasOwn(SCREENS, page) ? SCREENS[page] : undefined;
      if (screen === current) return;
      current = screen;
      if (!screen) return;
      if (screen === 'account') waiting = [];
      emit({ schema: 1, event: 'trellane_screen_view', surface, screen });
    },
    stop,
  };
}

function createFrame(surface: UsageSurface): HTMLIFrameElement {
  const frame = document.createElement('iframe');
  frame.hidden = true;
  frame.title = 'Aggregate usage analytics';
  frame.setAttribute('aria-hidden', 'true');
  frame.setAttribute('sandbox', 'allow-scripts');
  frame.setAttribute('credentialless', '');
  frame.referrerPolicy = 'no-referrer';
  frame.src = `${surface === 'desktop' ? PRODUCTION_ORIGIN : ''}/usage-analytics`;
  return frame;
}

/** The browser's own switches; they hold from the moment when they are set. */
const wantsPrivacy = () =>
  navigator.doNotTrack === '1' ||
  ('globalPrivacyControl' in navigator && navigator.globalPrivacyControl === true);
