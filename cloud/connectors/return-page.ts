import type { Hono } from 'hono';
import { html } from 'hono/html';
import { plainPage, protectedPage } from '../http/plain-page.ts';
import type { Services } from '../http/route.ts';
import { finishSignIn, RETURN_PAGE } from './sign-in.ts';

/** Where people arrive from an outside service's sign-in. Trellane itself tells them more. */
export const connectorPages = (services: Services) => (app: Hono) => {
  app.use(RETURN_PAGE, protectedPage);
  app.get(RETURN_PAGE, async (context) => {
    const { search } = new URL(context.req.url);
    const outcome = await finishSignIn(services, new URL(services.origin + RETURN_PAGE + search));
    if (!outcome)
      return context.html(
        plainPage('This page has expired', html`<p>Start a new connection in Trellane.</p>`),
        404,
      );
    const title =
      outcome.status === 'connected'
        ? `${outcome.label} is connected`
        : outcome.status === 'cancelled'
          ? 'Nothing was connected'
          : 'The sign-in did not finish';
    return context.html(
      plainPage(
        title,
        html`<p>You can close this page and return to the app, or <a href="/connectors?workspace=${outcome.workspace_id}">go on in the browser</a>.</p>`,
      ),
    );
  });
};
