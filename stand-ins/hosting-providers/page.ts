import { html } from 'hono/html';

/**
 * Derived from the library's function, whose result may also be a promise.
 */
export type Html = ReturnType<typeof html>;

/** One page of a provider. It says that it is none of theirs. */
export const page = (provider: string, title: string, content: Html | Html[]) =>
  html`<!doctype html>
    <html lang="en">
      <meta charset="utf-8" />
      <meta name="viewport" content="width=device-width, initial-scale=1" />
      <title>${title} · ${provider}</title>
      <style>
        :root { color-scheme: light dark; }
        body { font: 16px/1.5 system-ui, sans-serif; max-width: 48rem; margin: 0 auto; padding: 1rem; }
        nav, header { display: flex; gap: 1rem; flex-wrap: wrap; }
        section, article, dialog, form { border: 1px solid #8888; border-radius: 6px; padding: 1rem; margin: 1rem 0; }
        input, textarea, select, button { font: inherit; padding: 0.4rem 0.75rem; }
        input:not([type=checkbox], [type=radio]), textarea { width: 100%; box-sizing: border-box; }
        label { display: block; margin: 0.5rem 0; }
        code, td { overflow-wrap: anywhere; }
        small { opacity: 0.8; }
      </style>
      <small>This page stands in for ${provider} on this computer.</small>
      ${content}
    </html>`;
