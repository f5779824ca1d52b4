import { z } from 'zod';
import { type CloudRequest, id } from '../../shared/cloud/index.ts';
import { appOperation } from '../agent-tools/index.ts';
import { keyState } from '../base/records.ts';
import { KEY_PROVIDERS, prepareKey, reasonOfKey, verifyKey } from '../hostings/index.ts';
import type { Route } from '../http/route.ts';
import { inWorkspace, touchesNothing } from '../rights/index.ts';
import { asRequest } from './as-request.ts';

type KeyRoute<Body extends z.ZodType> = Route<
  CloudRequest<'/{org}/{site}', z.ZodType, Body, z.ZodType<object>>
>;

const nothing = z.strictObject({});
const placed = z.strictObject({
  keyRevision: z.int().min(1),
  username: z.string().regex(/^[a-z_][a-z0-9_.-]{0,31}$/i),
  removeLine: z.boolean().default(false),
});

const status: KeyRoute<typeof nothing> = inWorkspace('edit', async (request) => {
  const { database, access, parts } = request;
  const { provider, hosting_id, state, username, checked_at, ...key } = await database
    .selectFrom('websites')
    .innerJoin('hostings', 'hostings.id', 'hosting_id')
    .leftJoin('website_keys', 'site_id', 'websites.id')
    .select(['provider', 'hosting_id', 'state', 'username', 'checked_at'])
    .select(['reason', 'reaches', 'look_again_at'])
    .where('websites.id', '=', parts.site)
    .executeTakeFirstOrThrow();
  const available = KEY_PROVIDERS.includes(provider);
  return {
    state: state ? keyState({ ...key, state }) : 'none',
    available,
    reason: state && reasonOfKey({ ...key, state }, access.opens(hosting_id)),
    username,
    checkedAt: checked_at,
  };
});
const prepare: KeyRoute<typeof nothing> = inWorkspace('edit', (request) =>
  prepareKey(request, request.parts.site),
);
const verify: KeyRoute<typeof placed> = inWorkspace('edit', (request) =>
  verifyKey(request, request.parts.site, request.body),
);

/** How an agent gives a website a server login of its own. The key never leaves the service. */
export const WEBSITE_KEY_OPERATIONS = {
  'site.websiteKey.status': appOperation({
    description:
      'Tells whether a website has a server login of its own. State "verified" means that nothing is to be done; available is true for kinds of hosting on which such logins have proved themselves.',
    input: z.strictObject({ siteId: id, data: nothing.default({}) }),
    touches: touchesNothing,
    reads: true,
    prepare: (asked, { siteId: site }) => asRequest(status, asked, { site }),
  }),
  'site.websiteKey.prepare': appOperation({
    description:
      'Looks at the server, without changing it, whether a login can be limited to this website. State "not-isolated" says that none can, and the reason why. Otherwise the result has the public line of the new key, its keyRevision and the login’s username; the server does not know them yet.',
    input: z.strictObject({ siteId: id, data: nothing.default({}) }),
    touches: (_, { siteId }) => ({ logins: [siteId] }),
    prepare: (asked, { siteId: site }) => asRequest(prepare, asked, { site }),
  }),
  'site.websiteKey.verify': appOperation({
    description:
      'Signs in from outside with the prepared key. State "verified" means that the login reaches this website and no other; Trellane uses it from then on. With removeLine the login or key line that was placed is taken off the server instead.',
    input: z.strictObject({ siteId: id, data: placed }),
    touches: (_, { siteId }) => ({ logins: [siteId] }),
    prepare: (asked, { siteId: site, data: body }) => asRequest(verify, asked, { site, body }),
  }),
};
