import { mkdirSync, readFileSync, readlinkSync, rmSync, symlinkSync } from 'node:fs';
import { connect, createServer, type Server } from 'node:net';
import { join } from 'node:path';

interface SecondStart {
  arguments: string[];
  folder: string;
}

const LOCK = 'shell-lock';
const SOCKET = 'shell-socket';

/**
 * Takes the lock of a profile folder: one process holds it as long as it lives. The holder hears of every
 * later start; a later start gets the end of its message to the holder.
 */
export function takeInstanceLock(
  folder: string,
  launchArguments: string[],
  onSecondStart: (start: SecondStart) => void,
): { held: true } | { held: false; delivered: Promise<void> } {
  mkdirSync(folder, { recursive: true });
  const lock = join(folder, LOCK);
  const own = `${process.pid}-${startOf(process.pid)}`;
  for (;;) {
    try {
      symlinkSync(own, lock);
      break;
    } catch (error) {
      if ((error as NodeJS.ErrnoException).code !== 'EEXIST') throw error;
    }
    if (holderLives(lock)) return { held: false, delivered: tellHolder(folder, launchArguments) };
    rmSync(lock, { force: true });
  }
  rmSync(join(folder, SOCKET), { force: true });
  const server = createServer({ allowHalfOpen: true }, (socket) => {
    let text = '';
    socket.setEncoding('utf8');
    socket.on('data', (chunk) => {
      text += chunk;
    });
    socket.on('end', () => {
      socket.end();
      onSecondStart(JSON.parse(text));
    });
    socket.on('error', () => {});
  });
  inFolder(folder, () => server.listen(SOCKET));
  server.unref();
  process.once('exit', () => release(folder, server));
  return { held: true };
}

function release(folder: string, server: Server) {
  server.close();
  for (const name of [SOCKET, LOCK]) rmSync(join(folder, name), { force: true });
}

function tellHolder(folder: string, launchArguments: string[]) {
  const start: SecondStart = { arguments: launchArguments, folder: process.cwd() };
  return new Promise<void>((resolve) => {
    const socket = inFolder(folder, () => connect(SOCKET));
    socket.on('error', () => resolve());
    socket.on('close', () => resolve());
    socket.resume();
    socket.end(JSON.stringify(start));
  });
}

/** A process number alone may have passed on to another program since. */
function holderLives(lock: string) {
  try {
    const [pid = '', start] = readlinkSync(lock).split('-');
    process.kill(Number(pid), 0);
    return start === startOf(Number(pid));
  } catch {
    return false;
  }
}

/**
 * When a process started, in the words of the system; empty where the system doesn't say. A process that
 * was killed and that nobody has cleared away yet still has its number, but no time.
 */
function startOf(pid: number) {
  try {
    const fields = readFileSync(`/proc/${pid}/stat`, 'utf8')
      .replace(/^.*\) /s, '')
      .split(' ');
    return fields[0] === 'Z' ? 'ended' : (fields[19] ?? '');
  } catch {
    return '';
  }
}

/** Addresses of sockets are limited to about 100 letters, so they are named from within their folder. */
function inFolder<Result>(folder: string, act: () => Result): Result {
  const before = process.cwd();
  process.chdir(folder);
  try {
    return act();
  } finally {
    process.chdir(before);
  }
}
