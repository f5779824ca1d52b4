import type { MiddlewareHandler } from 'hono';
import { bodyLimit } from 'hono/body-limit';
import { html } from 'hono/html';
import { tooLarge } from './body.ts';

/** A page of the service itself, for a browser that may know nothing of Trellane. */
export const plainPage = (title: string, content: ReturnType<typeof html>) =>
  html`<!doctype html>
    <html lang="en">
      <meta charset="utf-8" />
      <meta name="viewport" content="width=device-width, initial-scale=1" />
      <title>${title}</title>
      <style>
        :root { color-scheme: light dark; }
        body { font: 16px/1.5 system-ui, sans-serif; max-width: 26rem; margin: 15vh auto; padding: 0 1rem; }
        label, input { display: block; width: 100%; box-sizing: border-box; }
        code { overflow-wrap: anywhere; }
        input, button { font: inherit; padding: 0.5rem 0.75rem; }
      </style>
      <h1>${title}</h1>
      ${content}
    </html>`;

/** Whoever sends a form may be nobody, and to read a long one takes the service from everybody. */
const formLimit = bodyLimit({
  maxSize: 64 * 1024,
  onError() {
    throw tooLarge();
  },
});

/** For the address of such a page: nothing foreign runs in it, and nobody keeps it. */
export const protectedPage: MiddlewareHandler = async (context, next) => {
  context.header(
    'Content-Security-Policy',
    "default-src 'none'; style-src 'unsafe-inline'; form-action 'self'; frame-ancestors 'none'",
  );
  context.header('Cache-Control', 'no-store');
  await formLimit(context, next);
};
