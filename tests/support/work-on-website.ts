import { execFileSync } from 'node:child_process';
import { mkdtempSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join, resolve } from 'node:path';
import { installedWordPress } from '../../stand-ins/website-server/index.ts';
import { placeAiTools } from './ai-tools.ts';
import { startedOnce } from './app.ts';
import { connectAiTool, startSignedIn } from './signed-in-app.ts';
import { hasSshServer, serveExampleWebsites } from './website-server.ts';

const files = installedWordPress(resolve());
const localApp = join(mkdtempSync(join(tmpdir(), 'local-')), 'Local.app');

export const canWorkOnWebsite = files !== undefined && hasSshServer;

/** The app with an AI that carries out Actions on a real WordPress. */
export async function startWorkOnWebsite() {
  execFileSync(process.execPath, ['scripts/local-app.mjs', localApp]);
  const started = await startSignedIn({
    ...startedOnce,
    TRELLANE_AI_TOOLS: placeAiTools().folder,
    TRELLANE_LOCAL_APP: localApp,
    TRELLANE_SANDBOX_LAUNCHER: resolve('stand-ins/sandbox/launcher.pl'),
  });
  const example = await serveExampleWebsites(started.cloud);
  if (!files || !(await example.startRealWebsite(files))) throw new Error('No real website.');
  await connectAiTool(started.app.page, 'Claude');
  return {
    ...started,
    example,
    async stop() {
      await started.stop();
      await example.close();
    },
  };
}
