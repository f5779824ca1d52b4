import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { setTimeout as pause } from 'node:timers/promises';
import { getRequestListener } from '@hono/node-server';
import { Hono } from 'hono';
import { addApi } from './api.ts';
import { answerGit } from './git.ts';
import { addPages } from './pages.ts';
import { createWorld } from './world.ts';

/** How it answers: with a failure only, after a while, or as ever. */
export type Manner = 'never' | 'late' | 'at once';
export const LATE = 300;

interface GitHubOptions {
  /** Everything that the server keeps. */
  folder: string;
  /** The page to which it sends people back. */
  returnsTo: string;
  /** 0 takes a free one. */
  port?: number;
}

/**
 * Plays GitHub: its pages, the part of its REST interface that the service asks, and Git over HTTP. It has an App, a
 * person who has let it in everywhere, another who has not, and an organisation.
 */
export async function startGitHub({ folder, returnsTo, port = 0 }: GitHubOptions) {
  const server = createServer();
  await new Promise<void>((resolve, reject) => {
    server.once('error', reject);
    server.listen(port, '127.0.0.1', resolve);
  });
  const web = `http://localhost:${(server.address() as AddressInfo).port}`;
  const world = createWorld(folder, web);
  const app = new Hono();
  addApi(app, world);
  addPages(app, world, returnsTo);
  const answer = getRequestListener(app.fetch);
  let manner: Manner = 'at once';
  server.on('request', async (request, response) => {
    if (manner === 'never') return void response.writeHead(502).end();
    if (manner === 'late') await pause(LATE);
    if (!answerGit(world, request, response)) void answer(request, response);
  });
  const { id, privateKey, clientId, clientSecret } = world.records.app;
  return {
    /** By what the service knows this GitHub. */
    settings: { id: String(id), privateKey, clientId, clientSecret, address: web },
    world,
    /** Whose repositories the example brings, as if they had connected their account. */
    exampleAccount() {
      const { id, login } = world.accountOf('robin-vale');
      const { token, refresh, endsAt } = world.letIn(login);
      return { id: String(id), login, tokens: { access: token, refresh, endsAt } };
    },
    setManner(now: Manner) {
      manner = now;
    },
    async close() {
      server.closeAllConnections();
      await new Promise((resolve) => server.close(resolve));
    },
  };
}
