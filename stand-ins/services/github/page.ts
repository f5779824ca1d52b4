/*
 * Wraps a title and a fragment into one whole HTML document with its styles inline, so that a page
 * needs no other file. The `html` tag escapes plain strings, so markup has to come in as an `html`
 * fragment.
 */
import { html } from 'hono/html';

export const page = (title: string, content: ReturnType<typeof html>) =>
  html`<!doctype html>
    <html lang="en">
      <meta charset="utf-8" />
      <meta name="viewport" content="width=device-width, initial-scale=1" />
      <title>${title}</title>
      <style>
        :root { color-scheme: light dark; }
        body { font: 16px/1.5 system-ui, sans-serif; max-width: 32rem; margin: 10vh auto; padding: 0 1rem; }
        input:not([type]), button, label { font: inherit; display: block; width: 100%; margin: 0.5rem 0; padding: 0.5rem 0.75rem; box-sizing: border-box; }
        code { overflow-wrap: anywhere; }
      </style>
      <h1>${title}</h1>
      ${content}
      <p><small>This page stands in for GitHub on this computer.</small></p>
    </html>`;
