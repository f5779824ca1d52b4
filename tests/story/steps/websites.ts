import { randomUUID } from 'node:crypto';
import {
  actionRequests,
  deliverySetupRequests,
  REMOVE_WORD,
  websiteRequests,
} from '../../../shared/cloud/index.ts';
import type { Now, Setup, Website } from '../now.ts';
import { once, step } from './step.ts';

const those = (fits: (site: Website, now: Now) => unknown) => (now: Now) =>
  now.websites.filter((site) => fits(site, now)).map((site) => ({ ...site, site }));

/** Where another website's Actions are tried, neither is allowed. */
const unlessTriedOn = ({ id }: Website, { websites }: Now) =>
  websites.some(({ triedOn }) => triedOn === id) ? 'refused' : 'done';

/** A disabled one tries none, so that both can be disabled. */
const unlessInUse = ({ id }: Website, { websites }: Now) =>
  websites.some(({ triedOn, isDisabled }) => triedOn === id && !isDisabled) ? 'refused' : 'done';

/** What becomes of websites. */
export const ROUTES = [
  { mode: 'staging', name: 'All changes are tried on staging first', often: 1 },
  { mode: 'production', name: 'All changes go live directly', often: 0.3 },
  { mode: 'local-production', name: 'All changes begin on a copy', often: 0.3 },
] as const;

export const WEBSITES = [
  step<Website>({
    name: 'disables',
    often: 2,
    who: 'manage',
    to: those(({ isDisabled }) => !isDisabled),
    expected: unlessInUse,
    does: ({ world, person, thing: { org, id, revision } }) => {
      const body = { expectedRevision: revision };
      return world.ask(person, websiteRequests.disable, { org, site: id, body });
    },
  }),
  step<Website>({
    name: 'restores',
    often: 5,
    who: 'manage',
    to: those(({ isDisabled }) => isDisabled),
    does: ({ world, person, thing: { org, id, revision } }) => {
      const body = { expectedRevision: revision };
      return world.ask(person, websiteRequests.restore, { org, site: id, body });
    },
  }),
  step<Website>({
    name: 'removes',
    often: 0.1,
    who: 'manage',
    to: those(({ org }, { websites }) => websites.filter((one) => one.org === org).length > 3),
    expected: unlessTriedOn,
    async does({ world, now, person, thing: { org, id, name, revision } }) {
      const body = { expectedRevision: revision, confirmName: name, confirmToken: REMOVE_WORD };
      const answer = await world.ask(person, websiteRequests.remove, { org, site: id, body });
      if (answer.content)
        for (const { site, title } of now.actions) if (site.id === id) world.removed.add(title);
      return answer;
    },
  }),
  step<Website & { toHosting: string }>({
    name: 'moves',
    often: 3,
    who: 'edit',
    to: ({ websites, servers }) =>
      websites.flatMap((site) =>
        servers
          .filter(({ org, hosting }) => org === site.org && hosting !== site.hosting)
          .filter(
            ({ address }) =>
              address === servers.find((one) => one.hosting === site.hosting)?.address,
          )
          .map((server) => ({ ...site, site, toHosting: server.hosting })),
      ),
    // It takes the right to the other hosting, too.
    expected: () => 'either',
    does: ({ world, person, thing: { org, id, toHosting } }) =>
      world.move(person, { org, site: id, toHosting }),
  }),
  step<Website>({
    name: 'prepares another route for',
    who: 'edit',
    to: those(
      ({ id, isDisabled }, { setups }) => !isDisabled && !setups.some(({ site }) => site.id === id),
    ),
    async does({ world, person, thing: { org, id: site } }) {
      const query = { siteId: site, only: 'settings' } as const;
      const known = await world.ask(person, actionRequests.list, { org, query });
      return world.ask(person, deliverySetupRequests.start, {
        org,
        site,
        body: {
          operationId: randomUUID(),
          deviceId: world.computers.find((one) => one.person === person)?.deviceId ?? randomUUID(),
          revision: known.content?.settings[0]?.revision ?? 0,
          target: { mode: 'production', stagingSiteId: null, instructions: '' },
        },
      });
    },
  }),
  step<Setup>({
    name: 'gives up the other route for',
    often: 0.5,
    to: ({ setups }) => setups,
    does: ({ world, person, thing: { org, site, id, device: deviceId, revision } }) => {
      const body = { action: 'cancel' as const, id, deviceId, revision };
      return world.ask(person, deliverySetupRequests.change, { org, site: site.id, body });
    },
  }),
  step<Setup>({
    name: 'goes on at their last computer with the other route for',
    often: 0.5,
    to: ({ setups }) => setups,
    does: ({ world, person, thing: { org, site, id, revision } }) => {
      const { deviceId = randomUUID(), startId } =
        world.computers.findLast((one) => one.person === person) ?? {};
      const body = { action: 'takeOver' as const, id, deviceId, startId, revision };
      return world.ask(person, deliverySetupRequests.change, { org, site: site.id, body });
    },
  }),
  ...(
    [
      { name: 'has a login of its own again', login: 'verified', often: 3 },
      { name: 'loses its own login', login: 'failed', often: 1 },
      { name: 'has a neighbour whose folder can be read', login: 'too-wide', often: 1 },
    ] as const
  ).map(({ name, login, often }) =>
    step<Website>({
      name,
      often,
      to: those(({ hasLogin, hasServer }) => hasServer && hasLogin !== (login === 'verified')),
      async does({ world, thing }) {
        await world.setLogin(thing, login);
        return undefined;
      },
    }),
  ),
  ...ROUTES.map(({ mode, name, often }) =>
    step({
      name,
      often,
      to: once,
      async does({ world }) {
        await world.setRoutes(mode);
        return undefined;
      },
    }),
  ),
];
