import { randomBytes } from 'node:crypto';
import type { Hono } from 'hono';
import { html, raw } from 'hono/html';
import { sql } from 'kysely';
import { parseUsageEvent } from '../../shared/usage.ts';
import type { Database } from '../database/index.ts';
import { readJson } from './body.ts';

export const USAGE_PAGE = '/usage-analytics';
const MOST_BYTES = 1024;

/** Takes records from the window that has framed the page, and hands each on to the service. */
const SCRIPT = `addEventListener('message', ({ data, ports: [port] }) => {
  if (data !== 'trellane-usage-connect' || !port) return;
  port.onmessage = ({ data }) => fetch('', {
    method: 'POST', mode: 'no-cors', credentials: 'omit', keepalive: true, body: JSON.stringify(data),
  }).catch(() => {});
  port.postMessage('trellane-usage-ready');
}, { once: true });`;

/**
 * The page behind the window's count of screens and presses. It is framed without an origin, so everybody may send
 * these records: nothing but the words that are counted is taken from them.
 */
export const usagePage =
  ({ database }: { database: Database }) =>
  (app: Hono) => {
    app.get(USAGE_PAGE, (context) => {
      const nonce = randomBytes(16).toString('base64');
      context.header(
        'Content-Security-Policy',
        `default-src 'none'; script-src 'nonce-${nonce}'; connect-src ${new URL(context.req.url).origin} 'self'`,
      );
      context.header('Cache-Control', 'no-cache');
      return context.html(html`<!doctype html><script nonce="${nonce}">${raw(SCRIPT)}</script>`);
    });
    app.post(USAGE_PAGE, async (context) => {
      const event = parseUsageEvent(await readJson(context.req.raw, MOST_BYTES));
      if (event) {
        const { surface, screen } = event;
        const action = 'action' in event ? event.action : '';
        await database
          .insertInto('usage_counts')
          .values({ day: sql`current_date`, surface, screen, action, count: 1 })
          .onConflict((conflict) =>
            conflict
              .columns(['day', 'surface', 'screen', 'action'])
              .doUpdateSet({ count: sql`usage_counts.count + 1` }),
          )
          .execute();
      }
      return context.body(null, 204);
    });
  };
