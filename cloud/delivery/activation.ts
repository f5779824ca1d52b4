import { randomUUID } from 'node:crypto';
import { sql } from 'kysely';
import { stagingRoute } from '../../shared/cloud/index.ts';
import { type Database, transaction } from '../database/index.ts';
import { Refusal } from '../http/refusal.ts';
import type { Services } from '../http/route.ts';
import { prepareSave, saveOnTop } from '../repositories/index.ts';
import type { Access } from '../rights/index.ts';
import { contextPlace } from './documents.ts';
import { agentsSetup, type Sender, type Setup, saved } from './setups.ts';
import { demandStaging, linkStaging } from './staging.ts';

interface Activation {
  access: Access;
  siteId: string;
  userId: string;
  sender: Sender;
  assessmentId: string;
}

/**
 * Lets a website's changes take the prepared route from now on. The route, its documents and its staging website change
 * together or not at all.
 */
export async function activateSetup(services: Services, activation: Activation): Promise<Setup> {
  const { access, siteId, userId, sender, assessmentId } = activation;
  const { database } = services;
  const readySetup = async (open: Database) => {
    const setup = await agentsSetup(open, { siteId, userId }, sender);
    assertReady(setup, assessmentId);
    return setup;
  };
  const { target, documents } = await transaction(database, readySetup);
  const staging = stagingRoute(target.mode) ? target.stagingSiteId : null;
  if (stagingRoute(target.mode)) {
    if (!staging) throw new Refusal(409, 'Choose the staging website of this route first.');
    await demandStaging(services, access, { site_id: siteId, target }, { siteId: staging });
  }

  const activate = async (open: Database) => {
    const setup = await readySetup(open);
    await takeRoute(open, setup);
    if (staging) await linkStaging(open, siteId, staging);
    return saved(open, setup, { state: 'active' });
  };
  const instructions = target.instructions.trim();
  if (!documents && !instructions) return transaction(database, activate);
  return saveOnTop(services, contextPlace(access.workspaceId, siteId), async (repository) => {
    const save = await prepareSave(services, repository, {
      actorId: userId,
      expectedHead: repository.head,
      operationId: randomUUID(),
      // Colleagues read there what others tell their agents.
      message: ['Describe how changes reach the website', instructions]
        .filter(Boolean)
        .join('\n\n'),
      files: (documents ?? []).map(({ path, content }) => ({
        path,
        data: Buffer.from(content),
        executable: false,
      })),
    });
    const setup = await transaction(database, async (open) => {
      const activated = await activate(open);
      await save.complete(open);
      return activated;
    });
    await save.show();
    return setup;
  });
}

function assertReady({ assessment, assessed_revision, revision }: Setup, assessmentId: string) {
  if (assessment?.id !== assessmentId)
    throw new Refusal(409, 'Read the current saved assessment before activating.');
  if (assessed_revision !== revision)
    throw new Refusal(409, 'The setup has changed since it was assessed. Assess it again.');
  if (assessment.outcome !== 'ready')
    throw new Refusal(409, 'The saved assessment does not say that this route is ready.');
}

/**
 * The person's former setup on this computer makes way, and everybody's where they prepared another route: they say nothing
 * about the website any more.
 */
async function takeRoute(open: Database, { id, site_id, user_id, device_id, target }: Setup) {
  await open
    .insertInto('workflow_settings')
    .values({ site_id, revision: 1, delivery: JSON.stringify(target), delivery_revision: 1 })
    .onConflict((conflict) =>
      conflict.column('site_id').doUpdateSet((row) => ({
        delivery: JSON.stringify(target),
        revision: row('workflow_settings.revision', '+', 1),
        delivery_revision: row('workflow_settings.delivery_revision', '+', 1),
      })),
    )
    .execute();
  await open
    .deleteFrom('workflow_setups')
    .where('site_id', '=', site_id)
    .where('state', '=', 'active')
    .where('id', '!=', id)
    .where(({ and, eb, or }) =>
      or([
        and([eb('user_id', '=', user_id), eb('device_id', '=', device_id)]),
        sql<boolean>`target ->> 'mode' != ${target.mode}`,
        sql<boolean>`target ->> 'stagingSiteId' is distinct from ${target.stagingSiteId}`,
      ]),
    )
    .execute();
}
