/*
 * Steps that change the code of websites outside the usual way, and the checks that compare
 * branches with what websites really serve. The steps commit to a branch, touch or restore files
 * at the host, rename the live branch or ask for another repository. The checks read branches with
 * readSource and websites with codeOn, and find an Action in either by searching the text for its
 * id. Where the two disagree they throw Broken. A restore is noted in world.disturbed, and
 * demandWhole passes over the websites noted there.
 */
import { randomUUID } from 'node:crypto';
import { sql } from 'kysely';
import { branchesOf, websiteSource } from '../../../cloud/github/index.ts';
import { Refusal } from '../../../cloud/http/refusal.ts';
import {
  type ActionStatus,
  accountRequests,
  actionRequests,
  websiteSourceRequests,
} from '../../../shared/cloud/index.ts';
import { Broken } from '../broken.ts';
import { type Action, lookAround, type Now, type Website } from '../now.ts';
import type { Person, World } from '../world.ts';
import {
  BY_HAND,
  codeOn,
  FUNCTIONS,
  filesOf,
  readSource,
  SOURCE_FILE,
  SOURCE_FILES,
  staysByHand,
  withLine,
} from './code.ts';
import { workOn } from './computers.ts';
import { step } from './step.ts';

/** What people do with the code of websites beside their Actions. */
export const REPOSITORIES = [
  step<{ name: string; id: string; person: Person }>({
    name: 'changes the live code by hand',
    often: 2,
    // Makes one candidate for each pair of website and person, so two websites with code and three
    // people give six. The person in the thing is the one who does it, as the step names no right.
    to: ({ websites }, { people }) =>
      websites
        .filter(({ hasCode }) => hasCode)
        .flatMap(({ id, name }) =>
          people.map((person) => ({ id, person, name: `${person.name}, for ${name},` })),
        ),
    // That takes an access to the repository, and none to the website. An Action may push at the same time.
    expected: () => 'either',
    async does({ world, person, thing: { id }, drawing }) {
      // A lot of 0.5 gives "By hand 50000". The title also serves as the id of the added line.
      const title = `By hand ${Math.floor(drawing.lot('line') * 100_000)}`;
      try {
        // Head and files come from one read, so the commit names as its parent the very state from
        // which its content was made.
        const { head: parent, files } = await readSource(world, id);
        if (!parent) return { error: 'The branch has got another name.' };
        const content = withLine(files.get(SOURCE_FILE) ?? '', { id: title, title });
        const { repository, branch } = await websiteSource(world.cloud, id, person.id, 'write');
        await repository.commit({
          branch,
          parent,
          message: 'By hand',
          author: person,
          files: [{ path: SOURCE_FILE, content }],
        });
        return {};
      } catch (error) {
        // A Refusal is an answer that the story can weigh against what it expected. Any other
        // error is a fault of the run and has to stop it, so it goes on.
        if (error instanceof Refusal) return { error: error.message };
        throw error;
      }
    },
  }),
  step<Website>({
    name: 'gets a line by hand that no repository has',
    to: ({ websites }) => websites.filter(({ hasCode, isDisabled }) => hasCode && !isDisabled),
    async does({ world: { places }, thing: { url }, drawing }) {
      // A block comment with a line break on both sides, so it stays apart from the code around
      // it. The lot tells one such line from the next.
      const line = `\n/* ${BY_HAND} ${drawing.lot('line')} */\n`;
      if (places.codeOn(url, FUNCTIONS)) places.changeByHand(url, FUNCTIONS, line);
      return undefined;
    },
  }),
  step<Website>({
    name: 'gets its first files back from its host',
    often: 0.5,
    to: ({ websites }) => websites.filter(({ hasCode, isDisabled }) => hasCode && !isDisabled),
    async does({ world: { places, disturbed }, thing: { url }, drawing }) {
      // While its url stands here, demandWhole doesn't hold the website to its branch, since
      // restored files needn't match it. The mark is set before the files change.
      disturbed.set(url, `restored ${drawing.lot('time')}`);
      places.restoreCode(url);
      return undefined;
    },
  }),
  step<Website>({
    name: 'gets another name for its live branch, which somebody chooses once computers have met it',
    often: 0.5,
    to: ({ websites }) => websites.filter(({ hasCode, isDisabled }) => hasCode && !isDisabled),
    async does({ world, now: { may }, thing, drawing }) {
      const person = world.people.find((one) => may(one, 'edit', thing));
      const production = `live-${Math.floor(drawing.lot('name') * 100_000)}`;
      // Where nobody may edit the website the branch keeps its name, as nobody could save the new
      // one further down.
      const renamed = person && (await world.renameBranch(thing, production));
      if (!renamed) return undefined;
      // Computers that are on work through the gap in which the branch has its new name and the
      // service still has the old one. Saving the name before this loop would leave nothing to
      // test.
      for (const computer of world.computers)
        if (computer.state === 'on') await workOn(world, computer);
      // Looks for the old name after the computers have worked, because their work is what could
      // have brought it back.
      if (await renamed.hasFormer())
        throw new Broken('Nobody makes a branch anew that has got another name.', thing.name);
      const place = { org: thing.org, site: thing.id };
      const { content } = await world.ask(person, websiteSourceRequests.branches, place);
      // Only the live branch gets another name. The staging branch and the revision go back as
      // they were read.
      const { staging = '', revision = 0 } = content ?? {};
      const body = { staging, production, revision };
      return world.ask(person, websiteSourceRequests.saveBranches, { ...place, body });
    },
  }),
  step<Website>({
    name: 'makes another repository for',
    often: 0.5,
    who: 'edit',
    // The website is put into its own `site` field, where a step with `who` looks for the place at
    // which the right is needed.
    to: ({ websites }) =>
      websites
        .filter(({ hasCode, isDisabled }) => hasCode && !isDisabled)
        .map((site) => ({ ...site, site })),
    // Nobody has said that the present one shall go.
    expected: () => 'refused',
    // The random part makes the name new each time, so a refusal can't come from a name that is
    // already taken.
    async does({ world, person, thing: { org, id: site } }) {
      const { content } = await world.ask(person, accountRequests.gitHubConnection, {});
      const body = { repository: `${content?.login}/another-${randomUUID()}` };
      return world.ask(person, websiteSourceRequests.create, { org, site, body });
    },
  }),
];

/**
 * Where an Action has changed the code, that is a part of the live code, once in each file. What an agent has done itself
 * may need none, and then leaves none on the staging branch either.
 */
export async function demandPublished(world: World, { actions, websites }: Now) {
  // Both branches are read once for each website and then serve all of its Actions.
  for (const site of websites.filter(({ hasCode }) => hasCode)) {
    const { content } = await readSource(world, site.id);
    const { staging } = await branchesOf(world.cloud.database, site.id);
    const tried = await readSource(world, site.id, staging);
    for (const action of actions) {
      const isLive = PUBLISHED.includes(action.status);
      if (action.site !== site || !action.hasSource || !isLive) continue;
      // Counts lines, not occurrences. An Action with two files needs exactly two lines with its
      // id: one is too few, and three mean that something was put in again.
      const times = content.split('\n').filter((line) => line.includes(action.id)).length;
      // Both halves are needed. As soon as the staging branch holds the id, the live code must
      // hold it too, even for an Action in world.done.
      const needsNone = world.done.has(action.id) && !tried.content.includes(action.id);
      if (times !== filesOf(action).length && !needsNone)
        throw new Broken(
          'What is published is live, once.',
          `${action.name} is ${times} times in the code of ${site.name}`,
        );
    }
  }
}

/** Once people have decided about all changes of a website, it has those that its branch holds, in every file. */
export async function demandWhole(world: World, { id }: Website) {
  // Takes a new look instead of the caller's, as statuses may have changed since. Actions are
  // matched to websites by object identity, so the website has to be found again in this same
  // look; the one passed in might match no Action at all.
  const { actions, websites } = await lookAround(world);
  const site = websites.find((one) => one.id === id && one.hasCode && !one.isDisabled);
  if (!site) return;
  const { staging, production } = await branchesOf(world.cloud.database, site.id);
  const own = actions.filter((action) => action.site === site && action.hasSource);
  // The live branch is held against the website itself, the staging branch against the website on
  // which changes are tried. Without such a website, or when it is disabled, the staging branch
  // isn't compared.
  for (const [branch, place] of [
    [production, site],
    [staging, websites.find((one) => one.id === site.triedOn && !one.isDisabled)],
  ] as const) {
    if (!place || world.disturbed.has(place.url)) continue;
    const held = (await readSource(world, site.id, branch)).files;
    const there = codeOn(world, place.url);
    const shown = there.files;
    const has = (files: typeof held, path: string, id: string) => files.get(path)?.includes(id);
    const left = await leftByPeople(world, actions, place);
    // The quotation marks belong to the search: without them the title "Action 1" would also be
    // found in a note about “Action 10”.
    const isLeft = ({ status, title }: Action) =>
      status === 'declined' && left.includes(`“${title}”`);
    const judged = own.filter((action) => !staysByHand(there, action) && !isLeft(action));
    // Compares each file by itself, so a change that sits in the wrong file can't make up for one
    // that is missing elsewhere.
    for (const path of SOURCE_FILES)
      for (const { id, name, status } of judged)
        if (Boolean(has(held, path, id)) !== has(shown, path, id))
          throw new Broken(
            'A website ends as its branch holds it.',
            `${name}, ${status}, in ${path} on ${has(held, path, id) ? 'the branch' : 'the website'} alone: ${place.name}`,
          );
  }
}

/** Names the declined work that stays on a website, as people have declined or not yet retried what was to take it off. */
async function leftByPeople({ cloud }: World, actions: readonly Action[], place: Website) {
  const removals = actions.filter(
    ({ isRemoval, target, status }) => isRemoval && target === place && status !== 'complete',
  );
  // The notes of the queued events name the work that each removal was to take off. Without
  // removals the array is empty, no row matches, and no declined Action is excused.
  const orders = await cloud.database
    .selectFrom('task_events')
    .select(sql<string>`details->>'note'`.as('note'))
    .where('kind', '=', 'queued')
    .where(sql<boolean>`task_id = any(${removals.map(({ id }) => id)}::uuid[])`)
    .execute();
  return orders.map(({ note }) => note).join('\n');
}

const PUBLISHED: readonly ActionStatus[] = ['ready_for_review', 'complete'];
/**
 * The first read counts as well: the loop starts at 1, so a page is read 20 times at most.
 */
const LOOKS = 20;

/**
 * What was declined before it was ever published leaves the staging branch, or its page says that it is still there. What
 * production has taken back leaves it with the next merge.
 */
export async function demandDeclinedGone(world: World, { actions, websites, may }: Now) {
  // An Action that is declined now may have been published earlier. Only its past events tell, so
  // they are fetched once for all websites.
  const published = await world.cloud.database
    .selectFrom('task_events')
    .select('task_id')
    .where(sql`details->'current'->>'status'`, 'in', PUBLISHED)
    .execute();
  for (const site of websites.filter(({ hasCode, isDisabled }) => hasCode && !isDisabled)) {
    // Pages are read as the first person who may see the website. If there is none, its Actions
    // are passed over.
    const reader = world.people.find((person) => may(person, 'see', site));
    const { staging, production } = await branchesOf(world.cloud.database, site.id);
    const [tried, live] = [
      await readSource(world, site.id, staging),
      await readSource(world, site.id, production),
    ];
    for (const { id, name, org, status, ...action } of actions) {
      // Left means that staging holds the id and production doesn't. Code that is in both is
      // judged by the websites that show it.
      const isLeft =
        action.stage === 'staging' && tried.content.includes(id) && !live.content.includes(id);
      if (!reader || action.site !== site || status !== 'declined') continue;
      // Somebody has published it, and declined only what repeats it.
      const isKept = live.content.includes(id) && published.some(({ task_id }) => task_id === id);
      if (isKept) continue;
      // Looks at what the website and its place for trying really serve, whatever the branches
      // say.
      const shown = websites.filter(
        (place) =>
          [site.id, site.triedOn].includes(place.id) &&
          codeOn(world, place.url).content.includes(id),
      );
      if (!isLeft && !shown.length) continue;
      const read = () => world.ask(reader, actionRequests.read, { org, task: id });
      // Gives the first website that shows the change without being named on the page. If A and B
      // show it and the page names only A, that is B. A page without content names none, so the
      // first of them is given.
      const untold = ({ content }: Awaited<ReturnType<typeof read>>) => {
        const known = content?.task.live;
        const told = [known, ...(known?.elsewhere ?? [])].map((one) => one?.siteId);
        return shown.find((place) => !told.includes(place.id));
      };
      // The page itself admits that it couldn't look at this website, so another read may still
      // tell. A website that is missing without this admission ends the loop at once.
      const isUnseen = (page: Awaited<ReturnType<typeof read>>) => {
        const place = untold(page);
        return place && page.content?.task.live?.unseen?.includes(place.id);
      };
      let page = await read();
      // A website’s server may be too busy to tell at that moment.
      for (let look = 1; look < LOOKS && isUnseen(page); look++) page = await read();
      const place = untold(page);
      if (place)
        throw new Broken(
          'What was declined leaves its websites, or says which of them show it.',
          `${name} is on ${place.name}`,
        );
      // Websites and branches are checked apart, as a branch can hold the code while no website
      // shows it.
      if (isLeft && !page.content?.heldBy?.includes(staging))
        throw new Broken(
          'What was declined leaves its branches, or says which of them hold it.',
          `${name} is on ${staging} of ${site.name}`,
        );
    }
  }
}
