/*
 * Has an idle computer plan work in a conversation without a website, then run a command on the
 * server of a website its person may edit. Questions that the service asks about the plan are
 * agreed to and the request is sent again, while the command goes out once, as its questions are
 * what is examined. The permissions given on the way are shared by all requests of the step.
 */
import { randomUUID } from 'node:crypto';
import { actionRequests, appOperationRequests, chatRequests } from '../../../shared/cloud/index.ts';
import { Broken } from '../broken.ts';
import type { Answer, Computer } from '../world.ts';
import { idle, writeTo } from './conversations.ts';
import { SELECTION, step } from './step.ts';

/** What agents do in conversations that belong to no website. */
export const GENERAL = [
  step<Computer>({
    name: 'plans work in General, and tries a command there',
    often: 4,
    to: idle,
    expected: () => 'either',
    async does({ world, now, thing: { person, deviceId }, drawing }) {
      const own = now.websites.filter((one) => !one.isDisabled && now.may(person, 'edit', one));
      const site = drawing.one(own);
      if (!site) return;
      const { org, id: siteId, hosting: resourceId } = site;
      // Some begin it from a hosting's page, which may be another one.
      const beside = own.filter((one) => one.org === org);
      // About half the time there is no page. Otherwise the hosting comes from `beside`, which
      // contains the chosen website and so is never empty.
      const hostingId = drawing.lot('page') < 0.5 ? drawing.of('page').one(beside)?.hosting : null;
      const begun = { title: 'General', siteId: null, ...(hostingId && { hostingId }) };
      const made = await world.ask(person, chatRequests.create, { org, body: begun });
      if (!made.content) return made;
      const chat = made.content.id;
      // Remembers that this conversation was begun from the page of this hosting.
      if (hostingId) world.allowed.add(`${chat} ${hostingId}`);
      const incidentId = await writeTo(world, person, { org, chat }, 'Plan it');

      const permitted: string[] = [];
      /** The person says yes to whatever is asked about it. */
      const plan = async (send: () => Promise<Answer>) => {
        // The ids join `permitted` before the second call, and `send` builds its request anew, so
        // the second one carries them. Without questions the result is undefined.
        const { questions } = await send();
        permitted.push(...(questions ?? []).map(({ id }) => id));
        return questions ? send() : undefined;
      };
      const use = (operation: string, input: object) =>
        world.ask(person, actionRequests.useTool, {
          ...{ org, chat },
          body: { incidentId, operation, permitted, ...input },
        });
      const operate = (operation: string, input: object) =>
        world.ask(person, appOperationRequests.run, {
          org,
          body: {
            ...{ requestId: randomUUID(), sourceChatId: chat, incidentId, permitted },
            ...{ operation, resourceId, data: {}, ...input },
          },
        });

      const title = `Action ${Math.floor(drawing.lot('title') * 100_000)}`;
      const fields = { title, details: title, priority: 'normal', acceptance: title, risks: '' };
      const run = { deviceId, selection: SELECTION };
      const note = { requestId: randomUUID(), siteId, fields, defer: true, ...run };
      const noted = await use('create', note);
      const { task } = Object(noted.content);
      if (!task) return noted;
      const queued = { id: task.id, revision: task.revision, status: 'queued' };
      // Noted as ordered only when the person was asked, agreed, and the second request went
      // through.
      if ((await plan(() => use('progress', queued)))?.content) world.note('ordered', task.id);
      const skill = { siteId, resourceId: world.skillOf(org), data: run };
      await plan(() => operate('skill.run-once', skill));
      const ran = await operate('hosting.server.execute', { data: { command: 'true' } });
      // Coming from another hosting's page, or from none, the command may well raise questions.
      if (hostingId === resourceId && ran.questions)
        throw new Broken('Nobody is asked about the server from whose page they came.', site.name);
      return ran;
    },
  }),
];
