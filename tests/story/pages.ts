import {
  actionRequests,
  type CloudRequest,
  chatRequests,
  scheduleRequests,
  skillRequests,
  teamRequests,
  workspaceRequests,
} from '../../shared/cloud/index.ts';
import { Broken } from './broken.ts';
import type { Drawing } from './drawing.ts';
import type { Action, Conversation, Now, Right, Website } from './now.ts';
import type { Person, World } from './world.ts';

interface Page {
  name: string;
  row: CloudRequest;
  /** Where it is, for whom it may be opened. */
  at(now: Now, person: Person): readonly { site: Website; name: string; input: object }[];
  needs?: Right;
}

const ofWorkspace = ({ websites }: Now) =>
  websites.map((site) => ({ site, name: site.org, input: { org: site.org, query: {} } }));
const ofWebsite = ({ websites }: Now) =>
  websites.map((site) => ({
    site,
    name: site.name,
    input: { org: site.org, site: site.id, query: { siteId: site.id } },
  }));
const ofAction = ({ actions }: Now) =>
  actions.map(({ name, site, org, id }: Action) => ({ site, name, input: { org, task: id } }));
const ofConversation = ({ conversations }: Now, person: Person) =>
  conversations
    .filter((chat) => chat.person === person)
    .map(({ name, site, org, id }: Conversation) => ({ site, name, input: { org, chat: id } }));

/** What people read of the service, by its requests. */
const PAGES: readonly Page[] = [
  { name: 'the workspace', row: workspaceRequests.snapshot, at: ofWorkspace },
  { name: 'all Actions', row: actionRequests.list, at: ofWorkspace },
  { name: 'the closed Actions', row: actionRequests.closed, at: ofWorkspace },
  { name: 'the Actions of a website', row: actionRequests.list, at: ofWebsite },
  { name: 'an Action', row: actionRequests.read, at: ofAction },
  { name: 'the conversation of an Action', row: actionRequests.activity, at: ofAction },
  { name: 'a conversation', row: chatRequests.messages, at: ofConversation },
  { name: 'the schedules', row: scheduleRequests.list, at: ofWorkspace },
  { name: 'the skills', row: skillRequests.ofWorkspace, at: ofWorkspace },
  { name: 'who shares a website', row: teamRequests.siteSharing, at: ofWebsite, needs: 'manage' },
];

/** Stands in the code of every website. */
const EXAMPLE_CODE = 'The theme of the Harbor Bakery';

/** Somebody opens a page that they may see. */
export async function openPage(world: World, now: Now, drawing: Drawing) {
  const person = drawing.of('person').one(world.people);
  const page = drawing.of('page').one(PAGES);
  if (!person || !page) return;
  const places = page
    .at(now, person)
    .filter(({ site }) => now.may(person, page.needs ?? 'see', site));
  const place = drawing.of('place').one(places);
  if (!place) return;
  const answer = await world.ask(person, page.row, place.input as never);
  const seen = `${person.name} opens ${page.name} (${place.name})`;
  if (answer.error !== undefined)
    throw new Broken('A page that a person may open opens.', `${seen}: ${answer.error}`);
  const isSeen = (site: Website) => now.may(person, 'see', site);
  // "Pinewood Dental" is a part of another website's name.
  const text = now.websites
    .filter(isSeen)
    .flatMap(({ name, url }) => [name, url])
    .toSorted((one, other) => other.length - one.length)
    .reduce((rest, known) => rest.replaceAll(known, ''), JSON.stringify(answer.content))
    .replaceAll(EXAMPLE_CODE, '');
  const hidden = now.websites
    .filter((site) => !isSeen(site))
    .flatMap(({ name, url }) => [name, url])
    .find((known) => text.includes(known));
  if (hidden) {
    const place = text.indexOf(hidden);
    const around = text.slice(Math.max(0, place - 80), place + 80);
    throw new Broken('No page names what its reader may not see.', `${seen}: …${around}…`);
  }
}
