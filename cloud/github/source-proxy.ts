import type { Hono } from 'hono';
import { bodyLimit } from 'hono/body-limit';
import type { User } from '../../shared/cloud/index.ts';
import { notFound, Refusal } from '../http/refusal.ts';
import type { Services } from '../http/route.ts';
import { readAccess, visibleSite } from '../rights/index.ts';
import { reachedSource } from './website-source.ts';
import { heardWhileAllowed } from './while-allowed.ts';

const PLACE = '/api/workspaces/:org/sites/:site/repository/git';
const SERVICE = 'git-upload-pack';
const MOST_BYTES = 2 * 1024 * 1024;
const ID = /^[0-9a-f-]{36}$/;

/** Gives whoever sees a website its repository by Git's own protocol, to be read only. */
export const websiteSourceProxy =
  (services: Services, userOf: (headers: Headers) => Promise<User | null>) => (app: Hono) => {
    async function sourceFor(request: Request, { org = '', site = '' }: Record<string, string>) {
      const user = await userOf(request.headers);
      if (!user) throw new Refusal(401, 'Sign in to continue.');
      const access =
        ID.test(org) && ID.test(site) && (await readAccess(services.database, org, user.id));
      if (!access) throw notFound('website');
      await visibleSite(services.database, access, site);
      return reachedSource(services, site, user.id);
    }
    async function answer(request: Request, parts: Record<string, string>, path: string) {
      const source = await sourceFor(request, parts);
      const isAllowed = () =>
        sourceFor(request, parts).then(
          () => true,
          () => false,
        );
      return heardWhileAllowed(await services.github.pass(request, source, path), isAllowed);
    }
    app.get(`${PLACE}/info/refs`, ({ req }) => {
      if (req.query('service') !== SERVICE) throw new Refusal(403, 'This can only be read.');
      return answer(req.raw, req.param(), 'info/refs');
    });
    app.post(
      `${PLACE}/${SERVICE}`,
      bodyLimit({
        maxSize: MOST_BYTES,
        onError: () => {
          throw new Refusal(413, 'This request is too large.');
        },
      }),
      ({ req }) => answer(req.raw, req.param(), SERVICE),
    );
  };
