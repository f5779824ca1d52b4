import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { existsSync, mkdtempSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';

export const hasKeyring = ['dbus-run-session', 'gnome-keyring-daemon', 'secret-tool'].every(
  (name) => existsSync(join('/usr/bin', name)),
);

/** A session of the system with a real keyring in it, open and empty. */
export async function startKeyring() {
  const folder = mkdtempSync(join(tmpdir(), 'keyring-'));
  const unlock = 'echo | gnome-keyring-daemon --unlock --components=secrets >/dev/null';
  const session = spawn(
    'dbus-run-session',
    ['--', 'sh', '-c', `${unlock} && echo "$DBUS_SESSION_BUS_ADDRESS" && exec cat`],
    {
      stdio: ['pipe', 'pipe', 'inherit'],
      env: { PATH: process.env.PATH, HOME: folder, XDG_RUNTIME_DIR: folder },
    },
  );
  const ended = once(session, 'exit');
  const [address] = await once(session.stdout, 'data');
  return {
    environment: { DBUS_SESSION_BUS_ADDRESS: String(address).trim() },
    async stop() {
      session.stdin.end();
      await ended;
    },
  };
}
