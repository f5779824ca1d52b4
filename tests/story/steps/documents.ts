/*
 * Lets people leave wishes in documents and notes for an agent, and checks that agents read the
 * wishes word for word. The first step records each accepted text in `world.wishes`, and the
 * second reads it back through a conversation, so a difference between the two shows up as Broken.
 * The third works by itself on the settings of a website's agent.
 */
import {
  actionRequests,
  chatRequests,
  documentRequests,
  websiteAgentRequests,
} from '../../../shared/cloud/index.ts';
import { Broken } from '../broken.ts';
import type { Now, Website } from '../now.ts';
import { writeTo } from './conversations.ts';
import { step } from './step.ts';

/**
 * Leaves out disabled websites. Each entry has the fields of the website and, under `site`, the
 * website itself.
 */
const inUse = ({ websites }: Now) =>
  websites.filter(({ isDisabled }) => !isDisabled).map((site) => ({ ...site, site }));

/** What people tell the agents of a website, each as their access lets them. */
export const DOCUMENTS = [
  step<Website>({
    name: 'writes down what they want for',
    often: 4,
    who: 'work',
    to: inUse,
    async does({ world, person, thing: { org, id: site }, drawing }) {
      // Made from the first name in small letters: Ann Lee writes to wishes-ann.md.
      const path = `wishes-${person.name.split(' ')[0]?.toLowerCase()}.md`;
      const title = `Wishes of ${person.name}`;
      const known = await world.cloud.database
        .selectFrom('documents')
        .select(['id', 'revision'])
        .where('site_id', '=', site)
        .where('title', '=', title)
        .executeTakeFirst();
      const content = `${person.name} wants line ${Math.floor(drawing.lot('line') * 100_000)}.`;
      // If the document exists, `known` adds its id and revision. If not, it is undefined, and
      // spreading it adds nothing.
      const body = { path, title, content, ...known };
      const answer = await world.ask(person, documentRequests.save, { org, site, body });
      // Only an accepted text is expected later. The key is taken apart again at its space, so
      // neither half may contain one.
      if (answer.content) world.wishes.set(`${site} ${path}`, content);
      return answer;
    },
  }),
  step<Website>({
    name: 'has an agent read what all want for',
    often: 4,
    who: 'see',
    to: inUse,
    async does({ world, person, thing: { org, id: siteId, name } }) {
      const body = { title: `Wishes for ${name}`, siteId };
      const made = await world.ask(person, chatRequests.create, { org, body });
      if (!made.content) return made;
      const chat = made.content.id;
      const incidentId = await writeTo(world, person, { org, chat }, body.title);
      for (const [place, content] of world.wishes) {
        const [site, path] = place.split(' ');
        if (site !== siteId) continue;
        const read = await world.ask(person, actionRequests.useTool, {
          ...{ org, chat },
          body: { incidentId, operation: 'context', path },
        });
        // `Object` turns missing content into an empty object, so a refused read counts as a
        // difference, too.
        if (Object(read.content).text !== content)
          throw new Broken(
            'Agents read what people may write, as it stands.',
            `${path} of ${name}: ${JSON.stringify(read)}`,
          );
      }
      return made;
    },
  }),
  step<Website>({
    name: 'tells something to the agent that makes its rounds at',
    often: 2,
    who: 'edit',
    to: (now) =>
      inUse(now).filter(({ id }) =>
        now.schedules.some(({ kind, site }) => kind === 'agent' && site.id === id),
      ),
    async does({ world, person, thing: { org, id: site } }) {
      const place = { org, site, agent: 'agent-security' };
      const known = await world.ask(person, websiteAgentRequests.ofWebsite, place);
      const saved = known.content?.instances.find(({ agent_id }) => agent_id === place.agent);
      // What is saved already goes back unchanged along with the new words.
      const { revision, connected, parameters } = saved ?? NEW_AGENT;
      const body = { revision, connected, parameters, additionalContext: `As ${person.name} says` };
      return world.ask(person, websiteAgentRequests.save, { ...place, body });
    },
  }),
];

/** Also what somebody sends who may not read it. */
const NEW_AGENT = { revision: 0, connected: true, parameters: {} };
