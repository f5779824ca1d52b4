import { mkdirSync, realpathSync } from 'node:fs';
import { join } from 'node:path';
import { hasRoomForSockets, startLocalApp } from './index.ts';

// `npm start` runs the Local app with this program: HOME LOCAL_APP PROJECT. It says in a line whether it runs, and ends
// with whoever started it.

const [home = '', localApp = '', project = ''] = process.argv.slice(2);
mkdirSync(home, { recursive: true, mode: 0o700 });
try {
  if (!hasRoomForSockets(home)) throw new Error(`its home folder lies too deep: ${home}`);
  const app = await startLocalApp({
    home: realpathSync(home),
    localApp,
    wordpress: join(project, 'node_modules/.cache/wordpress'),
    sources: join(project, 'stand-ins/local-app'),
  });
  console.log('The Local app runs, without a window.');
  const end = () => void app.close().finally(() => process.exit());
  process.once('SIGTERM', end);
  process.once('SIGINT', () => {});
  process.stdin.once('close', end).resume();
} catch (error) {
  const isPort = error instanceof Error && /EACCES|EADDRINUSE/.test(error.message);
  console.log(
    isPort
      ? 'The Local app does not run: its websites need port 80, which this account can’t have or another program uses.'
      : `The Local app does not run: ${error instanceof Error ? error.message : error}`,
  );
  process.exitCode = 1;
}
