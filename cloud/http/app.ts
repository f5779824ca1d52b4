import { randomUUID } from 'node:crypto';
import { type Context, Hono } from 'hono';
import type { z } from 'zod';
import { type CloudRequest, PATH_PARTS } from '../../shared/cloud/index.ts';
import { readKnown } from '../../shared/known-fields.ts';
import { faultOf } from '../../shared/parsed.ts';
import { SCHEME } from '../../shared/product.ts';
import type { SignIn } from '../sign-in/index.ts';
import { readJson } from './body.ts';
import { type Fault, faulty } from './faults.ts';
import { json } from './json.ts';
import { AskFirst, Refusal, unknownRequest } from './refusal.ts';
import type { Route, Services } from './route.ts';
import { USAGE_PAGE } from './usage-page.ts';

interface AppOptions {
  services: Services;
  signIn: SignIn;
  routes: readonly (readonly [CloudRequest, Route<CloudRequest>])[];
  /** Adds what is no JSON request: pages and downloads. */
  pages: readonly ((app: Hono) => void)[];
  fault: ((method: string, path: string) => Fault | undefined) | undefined;
}

/** The whole service behind one function from request to answer. */
export function createApp({ services, signIn, routes, pages, fault }: AppOptions): Hono {
  const app = new Hono();
  app.onError(failure);
  app.notFound((context) =>
    context.req.path.startsWith('/api/')
      ? failure(unknownRequest(), context)
      : context.json({ error: 'This page does not exist.' }, 404),
  );

  app.use(async (context, next) => {
    const injected = fault?.(context.req.method, context.req.path);
    if (injected) return faulty(injected, context, next);
    await next();
  });
  app.use(async ({ req }, next) => {
    if (req.path !== USAGE_PAGE && !isOwnOrigin(req.raw, services.origin))
      throw new Refusal(403, 'This request came from another website.');
    await next();
  });

  app.use('/api/*', async (context, next) => {
    context.header('Cache-Control', 'no-store');
    await next();
  });
  app.all('/api/auth/*', ({ req }) => signIn.handle(req.raw));

  for (const [row, route] of routes)
    app.on(row.method, row.path.replace(/\{(\w+)\}/g, ':$1'), async (context, next) => {
      const parts = context.req.param() as Record<string, string>;
      // "search" is no conversation's id: another row may still know the path.
      if (!Object.entries(parts).every(([name, value]) => fits(name, value))) return next();
      const user = await signIn.user(context.req.raw.headers);
      const onHangUp = (listener: () => void) =>
        context.req.raw.signal.addEventListener('abort', listener, { once: true });
      const visit = { ...services, user, method: row.method, parts, onHangUp };
      const admitted = await route.admit(visit);
      const query = checked(row.query, context.req.query());
      const body = checked(row.body, await readJson(context.req.raw, row.maxBytes));
      const answer = route.answer as (request: object) => Promise<object>;
      const begun = Date.now();
      const answered = await answer({ ...visit, ...admitted, query, body });
      // Meanwhile the person may have ended what a lost computer holds.
      if (user && Date.now() - begun > A_WHILE && !(await signIn.user(context.req.raw.headers)))
        throw new Refusal(401, 'Sign in to continue.');
      return json(context, answered);
    });

  for (const add of pages) add(app);
  return app;
}

const A_WHILE = 2000;

const fits = (name: string, value: string) =>
  PATH_PARTS[name as keyof typeof PATH_PARTS]?.safeParse(value).success ?? false;

/** A newer app may say more than this service knows. */
function checked(schema: z.ZodType, value: unknown): unknown {
  const result = readKnown(schema, value);
  if (result.success) return result.data;
  throw new Refusal(400, faultOf(result.error));
}

/** Writes are taken from the service's own pages and from the desktop app, not from other websites. */
function isOwnOrigin({ method, headers }: Request, own: string): boolean {
  const origin = headers.get('origin');
  if (method === 'GET' || method === 'HEAD' || !origin) return true;
  return (
    origin === own ||
    origin === `${SCHEME}:/` ||
    headers.get('sec-fetch-site') === 'same-origin' ||
    origin.replace(/^https?:\/\//, '') === headers.get('host')
  );
}

/**
 * What the system and the database say when a disk is full. Before that happens, the embedded database can only be read,
 * as can many that others run.
 */
const NO_ROOM = new Set<unknown>(['ENOSPC', 'EDQUOT', '53100', '25006']);

/** Somebody has removed a conversation, for instance, while a request was about to save something that names it. */
const isAboutRemoved = (error: unknown) =>
  error instanceof Error &&
  'code' in error &&
  error.code === '23503' &&
  error.message.startsWith('insert or update');

function failure(error: unknown, context: Context): Response {
  if (error instanceof Refusal) {
    if (error.status === 429 || error.status === 503) context.header('Retry-After', '5');
    const questions = error instanceof AskFirst ? error.questions : undefined;
    return context.json({ error: error.message, code: error.code, questions }, error.status);
  }
  const request = `${context.req.method} ${context.req.path}`;
  if (error instanceof Error && 'code' in error && NO_ROOM.has(error.code)) {
    console.error(`No room: ${request}: ${error.message}`);
    context.header('Retry-After', '5');
    return context.json(
      {
        error:
          'The service’s disk is full, so nothing can be saved there. Whoever runs the service has to free up space.',
      },
      503,
    );
  }
  if (isAboutRemoved(error))
    return failure(
      new Refusal(
        409,
        'Something that this belongs to was removed meanwhile. Reload the page and try again.',
      ),
      context,
    );
  const reference = randomUUID();
  console.error(`Failure ${reference}: ${request}`, error);
  return context.json(
    { error: 'Trellane could not finish this. Try again in a moment.', reference },
    500,
  );
}
