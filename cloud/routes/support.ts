import type { supportRequests } from '../../shared/cloud/index.ts';
import type { Routes } from '../http/route.ts';
import { signedIn } from '../rights/index.ts';
import {
  assertReachesSupport,
  checkedDiagnostics,
  keepMessage,
  mailSupportMessages,
} from '../support/index.ts';

export const supportRoutes: Routes<typeof supportRequests> = {
  submit: signedIn(async ({ user, body: { diagnostics, ...message }, ...services }) => {
    assertReachesSupport(services.deliver);
    const reference = await keepMessage(services.database, user.id, {
      ...message,
      diagnostics: diagnostics === undefined ? null : checkedDiagnostics(diagnostics),
    });
    void mailSupportMessages(services).catch((error) => console.error('Mail to support:', error));
    return { status: 'sent', reference };
  }),
};
