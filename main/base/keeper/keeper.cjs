// Runs beside the app in a process of its own. It starts the app's servers in a folder that it makes, and when
// the app is done with them, or is gone, it ends them with all they have started and removes the folder.
const { spawn } = require('node:child_process');
const { mkdtempSync, realpathSync, rmSync } = require('node:fs');

const KILL_AFTER = 5_000;
const GIVE_UP_AFTER = 10_000;

const folder = realpathSync(mkdtempSync(process.argv[1]));
/** Process groups, by the id of the program that leads each. */
const groups = new Set();
let endedAt;

/** The app may be gone, and then nobody listens. */
const tell = (message) => process.connected && process.send(message, () => {});

function signal(group, name) {
  try {
    process.kill(-group, name);
    return true;
  } catch {
    return false;
  }
}

function start({ id, command, environment, work }) {
  const [program, ...args] = command;
  const options = { cwd: work, env: environment, detached: true, stdio: 'ignore' };
  const child = spawn(program, args, options);
  child.once('error', () => tell({ id, exitCode: null }));
  child.once('exit', (exitCode) => tell({ id, exitCode }));
  if (child.pid) groups.add(child.pid);
}

function end() {
  if (endedAt !== undefined) return;
  endedAt = Date.now();
  const poll = () => {
    const waited = Date.now() - endedAt;
    const running = [...groups].filter((group) =>
      signal(group, waited > KILL_AFTER ? 'SIGKILL' : 0),
    );
    if (running.length && waited < GIVE_UP_AFTER) return setTimeout(poll, 50);
    rmSync(folder, { recursive: true, force: true, maxRetries: 10 });
    process.exit();
  };
  for (const group of groups) signal(group, 'SIGTERM');
  poll();
}

process.on('message', (message) => endedAt === undefined && start(message));
process.on('disconnect', end);
for (const name of ['SIGTERM', 'SIGINT', 'SIGHUP']) process.on(name, end);
tell({ folder });
