/*
 * Steps that change who may do what: invitations, roles, access to hostings and websites, support
 * and passwords. Changes to a member's access go through `changed`, which reads the current
 * revision before each one, and `access` builds the simple steps upon it. One step writes its
 * grant straight into the database instead. Two steps also look at what follows: whether schedules
 * that nobody may run say so, and whether an old sign-in has ended.
 */
import { PASSWORD } from '../../../cloud/test-cloud.ts';
import {
  accountRequests,
  invitationRequests,
  newPasswordToken,
  preparedWorkspaceRequests,
  SIGN_IN_PATHS,
  scheduleRequests,
  teamRequests,
} from '../../../shared/cloud/index.ts';
import { Broken } from '../broken.ts';
import { lookAround, type Member, type Now, type Website } from '../now.ts';
import { type Answer, CLIENT, type Person, type World } from '../world.ts';
import { step } from './step.ts';

/**
 * The roles an invitation can give. Owner isn't among them.
 */
const ROLES = ['admin', 'editor', 'reviewer'] as const;
/** Those whose access others decide about. */
const editable = ({ members }: Now) =>
  members.filter(({ role }) => role === 'editor' || role === 'reviewer');

/**
 * Taken from the third parameter of `changed`, so that the two can't drift apart.
 */
type AccessChange = Parameters<typeof changed>[2];

/** Changes somebody's access as it stands now. */
async function changed(
  world: World,
  { person, member }: { person: Person; member: Member },
  change:
    | { kind: 'role'; role: (typeof ROLES)[number] }
    | { kind: 'hosting' | 'site'; id: string; access: 'none' | 'view' | 'operate' },
): Promise<Answer> {
  // The revision is read right before the change and sent with it, so two changes in a row each
  // carry a current one. If the access can't be read, that answer is returned and nothing is
  // changed.
  const place = { org: member.org, user: member.person.id };
  const known = await world.ask(person, teamRequests.memberAccess, place);
  if (!known.content) return known;
  const body = { revision: known.content.revision, ...change };
  return world.ask(person, teamRequests.changeAccess, { ...place, body });
}

/** What is given to somebody, or taken from them, at one website. */
const access = (name: string, often: number, changeOf: (site: Website) => AccessChange) =>
  step<Member & { on: Website }>({
    name,
    often,
    who: 'manage',
    // Pairs each editor or reviewer with each website of the same workspace: two members and three
    // websites give six candidates. The name is replaced to tell the pair.
    to: (now) =>
      editable(now).flatMap((member) =>
        now.websites
          .filter(({ org }) => org === member.org)
          .map((on) => ({ ...member, on, name: `${member.person.name} at ${on.name}` })),
      ),
    does: ({ world, person, thing }) =>
      changed(world, { person, member: thing }, changeOf(thing.on)),
  });

/** Others may change it at the same moment, where the story is busy. */
async function demandTold(world: World, person: Person, { org }: Member) {
  // Looks around anew, as the rights have just changed.
  const { schedules, may } = await lookAround(world);
  const known = await world.ask(person, scheduleRequests.list, { org, query: {} });
  const told = [...(known.content?.schedules ?? []), ...(known.content?.own ?? [])];
  // Finds a schedule that has people to run it, none of whom may work at its website, and that is
  // listed without a last_error. One that the list doesn't show to this person isn't held against
  // the service.
  const silent = schedules
    .filter(({ runBy, site }) => runBy.length && !runBy.some((one) => may(one, 'work', site)))
    .find(({ id }) => told.some((one) => one.id === id && !one.last_error));
  if (silent && !world.isBusy)
    throw new Broken('What repeats and nobody may do says so.', silent.name);
}

/** Who may do what. */
export const TEAM = [
  step<Website & { site: Website; invited: Person }>({
    name: 'invites',
    often: 2,
    who: 'manage',
    // People who are in the workspace already are left out. Somebody outside it appears once for
    // each of its websites, though the invitation is to the workspace.
    to: ({ websites, members }, { people }) =>
      websites.flatMap((site) =>
        people
          .filter(
            (invited) => !members.some((one) => one.person === invited && one.org === site.org),
          )
          .map((invited) => ({ ...site, site, invited, name: `${invited.name} for ${site.name}` })),
      ),
    async does({ world, person, thing: { org, invited }, drawing }) {
      // A lot of 0.5 times three roles is 1.5, rounded down to 1, which is "editor".
      const role = ROLES[Math.floor(drawing.lot('role') * ROLES.length)] ?? 'editor';
      const body = { email: invited.email, role };
      const answer = await world.ask(person, teamRequests.invite, { org, body });
      if (!answer.content) return answer;
      // The token is what follows "#invite=" in the mailed link. It is accepted as the invited
      // person, not as the one who invites, and that answer counts for the step.
      const [, token = ''] = world.cloud.mailedLink().split('#invite=');
      return world.ask(invited, invitationRequests.accept, { body: { token } });
    },
  }),
  step<Member>({
    name: 'removes',
    who: 'manage',
    to: editable,
    does: ({ world, person, thing }) =>
      world.ask(person, teamRequests.removeMember, { org: thing.org, user: thing.person.id }),
  }),
  step<{ name: string; person: Person }>({
    name: 'sets a new password',
    often: 0.5,
    to: (_, { people }) => people.map((person) => ({ person, name: 'as a computer was lost' })),
    async does({ world: { cloud, callerOf }, person }) {
      // This caller has to exist before the password changes. One made afterwards couldn't show
      // that older sign-ins end.
      const lost = await callerOf(person);
      const token = newPasswordToken(new URL(await cloud.signIn.newPasswordLink(person.email)));
      const answer = await fetch(cloud.origin + SIGN_IN_PATHS.newPassword, {
        method: 'POST',
        headers: { 'Content-Type': 'application/json' },
        body: JSON.stringify({ token, newPassword: PASSWORD }),
      });
      if (!answer.ok) return { error: await answer.text() };
      // The old caller asks who it is and must no longer be anybody.
      if ((await lost.ask(accountRequests.me, {})).user)
        throw new Broken('A lost computer is nobody’s any more.', person.name);
      return {};
    },
  }),
  ...(['lets support in to', 'ends the access of support to'] as const).map((name, at) =>
    step<{ name: string; org: string; person: Person }>({
      name,
      to: ({ members }) =>
        members
          .filter(({ role, person }) => role === 'owner' && person.name === CLIENT)
          .map(({ org, person }) => ({ org, person, name: 'their workspace' })),
      // Support may be a teammate by then.
      expected: () => (at ? 'done' : 'either'),
      // `at` is the place in the list of names: 0 sends a reason and opens the access, 1 sends
      // null and ends it.
      does: ({ world, person, thing: { org } }) =>
        world.ask(person, preparedWorkspaceRequests.supportCase, {
          org,
          body: { reason: at ? null : 'The shop is slow.' },
        }),
    }),
  ),
  ...(['editor', 'reviewer'] as const).map((role) =>
    step<Member>({
      name: `makes ${role === 'editor' ? 'an' : 'a'} ${role} of`,
      often: 0.5,
      who: 'manage',
      to: editable,
      // Editors and reviewers are both candidates for either role, so somebody may be given the
      // role they have.
      does: ({ world, person, thing }) =>
        changed(world, { person, member: thing }, { kind: 'role', role }),
    }),
  ),
  access('gives the hosting to', 4, ({ hosting }) => ({
    kind: 'hosting',
    id: hosting,
    access: 'operate',
  })),
  access('takes the hosting from', 1, ({ hosting }) => ({
    kind: 'hosting',
    id: hosting,
    access: 'none',
  })),
  step<Member & { on: Website }>({
    name: 'takes the hosting for a minute from',
    often: 2,
    who: 'manage',
    // Only members who may work at the website now, so that there is something to take away.
    to: (now) =>
      editable(now).flatMap((member) =>
        now.websites
          .filter((on) => on.org === member.org && now.may(member.person, 'work', on))
          .map((on) => ({ ...member, on, name: `${member.person.name} at ${on.name}` })),
      ),
    // Takes the hosting, checks what schedules say in between, and gives it back. If taking fails
    // there is nothing to give back, so the step ends with that answer.
    async does({ world, person, thing }) {
      const hosting = { kind: 'hosting', id: thing.on.hosting } as const;
      const who = { person, member: thing };
      const taken = await changed(world, who, { ...hosting, access: 'none' });
      if (!taken.content) return taken;
      await demandTold(world, person, thing);
      return changed(world, who, { ...hosting, access: 'operate' });
    },
  }),
  access('shows the website to', 1, ({ id }) => ({ kind: 'site', id, access: 'view' })),
  // The service finds no login that opens the website alone, as all of a server's lie in one account.
  step<{ name: string; on: Website; to: Person }>({
    name: 'is let in to this website alone',
    often: 3,
    // Leaves out whoever may work at the website already, for whom the grant would change nothing.
    to: (now) =>
      editable(now).flatMap(({ org, person }) =>
        now.websites
          .filter((on) => on.org === org && !now.may(person, 'work', on))
          .map((on) => ({ name: `${person.name}, who sees ${on.name},`, on, to: person })),
      ),
    async does({ world, thing: { on, to } }) {
      await world.setLogin(on, 'verified');
      const grant = { workspace_id: on.org, user_id: to.id, site_id: on.id, hosting_id: null };
      // The grant names the website and no hosting, so it covers this one alone. If the person has
      // a grant for the website, such as one to view it, that row is raised to "operate" instead
      // of failing as a duplicate.
      await world.cloud.database
        .insertInto('resource_grants')
        .values({ ...grant, access: 'operate' })
        .onConflict((known) =>
          known.columns(['user_id', 'site_id']).doUpdateSet({ access: 'operate' }),
        )
        .execute();
      // The service was never asked, so there is no answer to judge.
      return undefined;
    },
  }),
];
