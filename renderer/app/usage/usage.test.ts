// @vitest-environment jsdom
import { afterEach, beforeAll, expect, test, vi } from 'vitest';
import { loadTexts } from '../../../shared/texts/index.ts';
import { parseUsageEvent, type UsageScreen } from '../../../shared/usage.ts';
import { controlUsageEvent } from './controls.ts';
import { startUsageAnalytics, type UsageAnalytics } from './index.ts';

// One press below has a Ukrainian label, which is recognised only by way of these texts.
beforeAll(() => loadTexts('uk'));

const view = {
  schema: 1,
  event: 'trellane_screen_view',
  surface: 'desktop',
  screen: 'workspace',
} as const;
const press = { ...view, event: 'trellane_action', action: 'send_message' } as const;

/**
 * Has the same four values as the accepted view, so only its being an instance of a class can be
 * the reason for a refusal.
 */
class Record {
  schema = 1;
  event = 'trellane_screen_view';
  surface = 'desktop';
  screen = 'workspace';
}

test.each([
  ['a look at a screen', view, true],
  ['a press', press, true],
  ['a further field', { ...view, user: 'ann' }, false],
  ['an inherited name as screen', { ...view, screen: 'toString' }, false],
  ['a number as text', { ...view, schema: '1' }, false],
  ['an action of another screen', { ...press, screen: 'team', action: 'open_action' }, false],
  ['a press without its action', { ...press, action: undefined }, false],
  ['a field that runs code', Object.defineProperty({ ...view }, 'screen', { get: () => 1 }), false],
  ['a list', [view], false],
  ['an instance', new Record(), false],
  ['nothing', null, false],
])('of a record with %s', (_, input, counts) => {
  // An accepted record comes back with the same content, a refused one as undefined; nothing is
  // thrown for either.
  expect(parseUsageEvent(input)).toEqual(counts ? input : undefined);
});

// The same "Send" counts differently by screen. A label that is not among the known words leaves
// only the kind of control, link or button, in the event.
test.each([
  ['Send', 'workspace', false, 'send_message'],
  ['Send', 'actions', false, 'click_button'],
  ['Додати сайт', 'websites', false, 'add_website'],
  ['The secret name of a client', 'websites', false, 'click_button'],
  ['constructor', 'websites', true, 'click_link'],
] as const)('a press on "%s" on %s', (label, screen, isLink, action) => {
  const event = controlUsageEvent('web', screen as UsageScreen, label, isLink);
  expect(event).toMatchObject({ action });
});

let analytics: UsageAnalytics | undefined;
// The listeners sit on the document, so emptying the body would not remove them: without stop()
// they would go on counting the presses of later tests.
afterEach(() => {
  analytics?.stop();
  document.body.innerHTML = '';
  vi.restoreAllMocks();
  vi.unstubAllGlobals();
});

/** Takes the place of the service's page in the frame. */
function connect() {
  const frame = document.querySelector('iframe');
  const received: unknown[] = [];
  const page = frame?.contentWindow;
  if (!frame || !page) throw new Error('Nothing is framed.');
  // The second port of the channel arrives here as it would in the framed page. Answering with the
  // ready message makes the waiting events flow through it.
  vi.spyOn(page, 'postMessage').mockImplementation(((
    _: string,
    __: string,
    ports: MessagePort[],
  ) => {
    const [port] = ports;
    if (!port) return;
    port.onmessage = ({ data }) => received.push(data);
    port.postMessage('trellane-usage-ready');
  }) as typeof page.postMessage);
  frame.dispatchEvent(new Event('load'));
  return { frame, received };
}

test('presses wait for the page, thirty at most, and a page that loads twice ends it all', async () => {
  analytics = startUsageAnalytics('desktop');
  document.body.insertAdjacentHTML(
    'beforeend',
    '<button><b>Send</b></button><button disabled>Stop</button>',
  );
  const [send, stop] = document.querySelectorAll<HTMLElement>('button');
  // No screen has been named yet, so this press is dropped; otherwise it would come before the
  // view in what is received.
  send?.click();
  analytics.screen('chat');
  // The view takes the first of the 30 places, so 29 of these 35 presses still fit. They land on
  // the inner element, and the button is found from there.
  for (let count = 0; count < 35; count++) send?.querySelector('b')?.click();
  // click() does nothing on a disabled button, so the event itself is dispatched.
  stop?.dispatchEvent(new MouseEvent('click', { bubbles: true }));
  // This page has no entry among the counted screens, so from here on presses have no screen and
  // are dropped.
  analytics.screen('get-started');
  send?.click();
  const { frame, received } = connect();
  await vi.waitFor(() => expect(received).toHaveLength(30));
  expect(received.slice(0, 2)).toEqual([view, press]);
  // The page is ready now, so this view is sent directly and makes 31, although the queue had been
  // full.
  analytics.screen('team');
  await vi.waitFor(() => expect(received).toHaveLength(31));
  // A channel exists already, so the second load stops everything and takes the frame out of the
  // document.
  frame.dispatchEvent(new Event('load'));
  expect(frame.isConnected).toBe(false);
});

test('who wants privacy is not counted', () => {
  vi.stubGlobal('navigator', { doNotTrack: '1' });
  analytics = startUsageAnalytics('web');
  expect(document.querySelector('iframe')).toBeNull();
});
