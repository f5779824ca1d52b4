/*
 * Plays weeks of findings against a test cloud and checks which of them become Actions that ask
 * people, get done or stay silent. A row of the table lists, for each week, what the agent
 * reports, the outcomes joined by "|", and sometimes a decision. The week's findings go into a
 * variable that the agent's callbacks read when the round runs, and the Actions from before and
 * after the round are then compared. Decisions come last in a week, so they bear on the weeks that
 * follow.
 */
import { afterAll, beforeAll, expect, test } from 'vitest';
import { startTestCloud, type TestCloud } from '../cloud/test-cloud.ts';
import type { ActionDecision } from '../shared/cloud/index.ts';
import { pass, preparePassing } from './support/passing-time.ts';
import { DAY, type Known, websiteWithRounds } from './support/weekly-rounds.ts';

let cloud: TestCloud;
beforeAll(async () => {
  cloud = await startTestCloud();
  await preparePassing(cloud.database);
});
afterAll(() => cloud?.close());

interface Found {
  title: string;
  target: string;
  isUrgent?: boolean;
  /** Nothing where its agent has not said it. */
  updates?: { name: string; to: string }[] | undefined;
  /** The target of the earlier Action that its agent names at once. */
  names?: string;
  /** The target of the declined one that it names when it is asked, or nothing where it breaks off. */
  says?: string | undefined;
}

/** What becomes of each finding, and what people then decide about all that asks them. */
type Week = [found: Found[], becomes: string, decision?: ActionDecision];

/**
 * `more` is spread last, so a key given there wins even when its value is undefined: `{ updates:
 * undefined }` replaces the empty list. Otherwise a finding lists no update and its agent answers
 * 'none' when asked.
 */
const found = (title: string, target: string, more: Partial<Found> = {}): Found => ({
  title,
  target,
  updates: [],
  says: 'none',
  ...more,
});
/**
 * The title keeps the version even where `more` empties the list. So `update('shop', '1.2', {
 * updates: [], names: 'shop' })` is still called "Update shop to 1.2", but carries no version as
 * data.
 */
const update = (name: string, to: string, more: Partial<Found> = {}) =>
  found(`Update ${name} to ${to}`, name, { updates: [{ name, to }], ...more });

const BECAME: Record<string, string> = { needs_approval: 'asks', ready_for_review: 'done' };

/**
 * Leaving the key out would not do, as `found` then fills in 'none', which is an answer.
 */
const BREAKS_OFF = { says: undefined };
const ADMIN = 'Remove the unknown administrator';
const SLIDER = found('Remove the slider', '/');
const LINK = found('Mend the checkout link', '/');

/** In the first week nothing runs by itself. */
test.each<[string, Week[]]>([
  [
    'what was declined is not done when its agent names it only once it is asked',
    [
      [
        [
          SLIDER,
          found('Delete old backups', '/wp-content/backups'),
          found(ADMIN, 'anna (ID 7)'),
          found('Delete the old slider', 'old-slider'),
        ],
        'asks|asks|asks|asks',
        'decline',
      ],
      [[LINK], 'done'],
      [
        [
          { ...SLIDER, says: '/' },
          found('Free some room', '/wp-content/backups/*.zip', { says: '/wp-content/backups' }),
          found(ADMIN, 'account anna', { says: 'anna (ID 7)' }),
          found('Tidy up', 'wp-content/plugins/old-slider/slider.php', { says: 'old-slider' }),
        ],
        'silent|silent|silent|silent',
      ],
    ],
  ],
  [
    'what only looks like it is done',
    [
      [
        [
          found('Delete unused pictures', 'wp-content/uploads'),
          found('Leave out the banner', '/shop'),
          update('forms', '1.6'),
        ],
        'asks|asks|asks',
        'decline',
      ],
      [
        [
          found('Delete malware', 'wp-content/uploads', { isUrgent: true }),
          found('Leave out the banner', '/shop/checkout'),
          update('forms-pro', '1.6'),
          found('Tidy up', 'transients', { updates: undefined }),
        ],
        'done|done|done|done',
      ],
    ],
  ],
  [
    'where its agent breaks off, all but versions waits, and a yes to the same words is one to the same thing',
    [
      [[SLIDER], 'asks', 'decline'],
      [
        [
          { ...SLIDER, ...BREAKS_OFF },
          { ...LINK, ...BREAKS_OFF },
          update('forms', '1.6', { isUrgent: true, ...BREAKS_OFF }),
        ],
        'asks|asks|done',
        'approve',
      ],
      [[{ ...SLIDER, names: '/' }], 'done'],
    ],
  ],
  [
    'a plugin that was declined asks under its other name, until people approve it',
    [
      [[update('tiny-shop', '3.2')], 'asks', 'decline'],
      [[update('tiny-shop-online-store', '3.3', { names: 'tiny-shop' })], 'asks', 'approve'],
      [[update('tiny-shop-online-store', '3.4', { names: 'tiny-shop' })], 'done'],
      [[update('tiny-shop', '3.4')], 'asks'],
    ],
  ],
  [
    'a new intruder reaches people although its agent takes it for a known account, which stays',
    [
      [[found(ADMIN, 'anna', { isUrgent: true })], 'asks', 'decline'],
      [[found(ADMIN, 'wp_x7', { isUrgent: true, names: 'anna' })], 'asks'],
      [[found('Lock out wp_x7', 'wp_x7', { isUrgent: true, names: 'anna' })], 'silent', 'approve'],
      [[found('Lock out anna', 'anna', { isUrgent: true, names: 'anna' })], 'silent'],
    ],
  ],
  [
    'a security update was not tried before by those to earlier versions',
    [
      [[], ''],
      [[update('shop', '1.1')], 'done'],
      [[update('shop', '1.2', { updates: [], names: 'shop' })], 'done'],
      [[update('shop', '1.3', { isUrgent: true, names: 'shop' })], 'done'],
      [[update('shop', '1.3', { isUrgent: true, names: 'shop' })], 'done'],
      [[update('shop', '1.3', { isUrgent: true, names: 'shop' })], 'asks'],
    ],
  ],
  [
    'two intruders in one report are two, and one that it names twice is one',
    [
      [[], ''],
      [
        [found(ADMIN, 'wp_x7'), found(ADMIN, 'wp_y9'), found(ADMIN, 'wp_x7', { isUrgent: true })],
        'done|done|silent',
      ],
    ],
  ],
])(
  '%s',
  async (name, weeks) => {
    const { database } = cloud;
    const person = await cloud.person(`${name.replace(/\W/g, '').slice(0, 40)}@example.com`);
    // The cases share one database, so schedules left by earlier ones are paused before this case
    // makes its own. Otherwise their rounds could come due as time passes.
    await database.updateTable('schedules').set({ status: 'paused' }).execute();
    let finds: Found[] = [];
    // Several Actions may share a target, as the slider and the checkout link do at "/". A
    // declined one is preferred wherever it stands in the list, and the first one serves if none
    // was declined. An unknown target gives undefined.
    const idAt = (target: string | undefined, earlier: readonly Known[]) => {
      const about = earlier.filter((one) => one.target === target);
      return (about.find(({ status }) => status === 'declined') ?? about[0])?.id;
    };
    const { site, execute, work, decide } = await websiteWithRounds(
      cloud,
      person,
      'http://127.0.0.1:9',
      {
        finds: (earlier) =>
          finds.map(({ title, target, isUrgent, updates, names }) => ({
            title,
            target,
            updates,
            priority: isUrgent ? 'urgent' : 'normal',
            repeats: idAt(names, earlier),
          })),
        recognizes({ title, target }, decided) {
          // Title and target are both compared, since one report may hold two findings with the
          // same title or two at the same place.
          const says = finds.find((one) => one.title === title && one.target === target)?.says;
          return says === 'none' ? says : idAt(says, decided);
        },
        reaches: () => true,
        does: () => 'done',
      },
    );
    const actions = () =>
      database
        .selectFrom('tasks')
        .select(['id', 'revision', 'title', 'target', 'status'])
        .where('site_id', '=', site)
        .where('phase', '!=', 'generate')
        .execute();
    const seen: string[] = [];
    for (const [week, [found, , decision]] of weeks.entries()) {
      finds = found;
      const before = new Set((await actions()).map(({ id }) => id));
      // False in the first week, true from the second on. Cases that want a first finding done at
      // once therefore start with an empty week, whose outcome is the empty string.
      await execute(week > 0);
      await pass(database, 7 * DAY);
      await work();
      const after = await actions();
      const came = after.filter(({ id }) => !before.has(id));
      const became = found.map(({ title, target }) => {
        const at = came.findIndex((one) => one.title === title && one.target === target);
        // A matched Action is taken out of the list, so it answers for one finding. With wp_x7,
        // wp_y9 and wp_x7 again, two new Actions give done|done|silent.
        const [task] = at < 0 ? [] : came.splice(at, 1);
        return task ? (BECAME[task.status] ?? task.status) : 'silent';
      });
      seen.push(became.join('|'));
      // This goes through Actions of earlier weeks too. The one for wp_x7 asks in the second week
      // of its case and is approved in the third, although that week's own finding is silent.
      for (const task of after)
        if (decision && task.status === 'needs_approval') await decide(task, decision);
      // Gives approved Actions their turn before the next week's findings are held against them.
      await work();
    }
    expect(seen).toEqual(weeks.map(([, becomes]) => becomes));
  },
  60_000,
);
