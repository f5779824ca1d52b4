import type { accountRequests } from '../../shared/cloud/index.ts';
import type { Routes } from '../http/route.ts';
import { anyone, signedIn } from '../rights/index.ts';

export const accountRoutes: Routes<typeof accountRequests> = {
  me: anyone(async ({ user }) => ({ user })),

  learningConsent: signedIn(async ({ database, user }) => {
    const { learning_consent } = await database
      .selectFrom('users')
      .select('learning_consent')
      .where('id', '=', user.id)
      .executeTakeFirstOrThrow();
    return { consent: learning_consent };
  }),

  saveLearningConsent: signedIn(async ({ database, user, body: { consent, source } }) => {
    await database
      .updateTable('users')
      .set({ learning_consent: consent, learning_consent_source: source })
      .where('id', '=', user.id)
      .execute();
    return { consent };
  }),

  gitHubConnection: signedIn(({ github, user }) => github.connection(user.id)),

  connectGitHub: signedIn(async ({ github, user }) => ({
    url: await github.connect(user.id),
  })),

  updateRing: signedIn(async ({ database, user }) => {
    const rings = await database
      .selectFrom('current_members')
      .innerJoin('workspaces', 'workspaces.id', 'current_members.workspace_id')
      .select('release_ring')
      .where('user_id', '=', user.id)
      .execute();
    const has = (ring: string) => rings.some(({ release_ring }) => release_ring === ring);
    return { ring: has('team') ? 'team' : has('clients') ? 'clients' : 'stable' };
  }),
};
