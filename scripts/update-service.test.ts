import { spawn } from 'node:child_process';
import { once } from 'node:events';
import {
  chmodSync,
  cpSync,
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  writeFileSync,
} from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, test, vi } from 'vitest';

// Each starts many programs, which takes a busy machine its time.
vi.setConfig({ testTimeout: 180_000 });

const PROGRAMS = {
  git: 'echo new > build',
  npm: '[ "$1" != run ] || [ "$(cat build)" = new ]',
  // It starts what lies in the folder, and tells how often it had to start it again.
  systemctl: `case $1 in
    list-units) for port in $PORTS; do echo "trellane@$port.service loaded active running"; done;;
    restart) port=\${2#*@}; port=\${port%.service}; cat "$HERE/build" > "$STATE/$port"; echo "$port" >> "$STATE/restarts";;
    show) [ "$4" = MainPID ] && echo "$PROCESS" && exit; port=\${5#*@}; port=\${port%.service}; if [ "$(cat "$STATE/$port")" = "$CRASHES" ]; then date +%N; else echo 0; fi;;
  esac`,
};

/** A team's service of two instances, whose programs are these. */
async function installed() {
  const folder = mkdtempSync(join(tmpdir(), 'update-'));
  const [here, state, programs] = ['trellane', 'state', 'programs'].map((name) =>
    join(folder, name),
  ) as [string, string, string];
  for (const made of [join(here, 'scripts'), state, programs]) mkdirSync(made, { recursive: true });
  cpSync('scripts/update-service.sh', join(here, 'scripts/update-service.sh'));
  writeFileSync(join(here, 'build'), 'old\n');
  const broken = new Set<string>();
  const runs = (port: number) => readFileSync(join(state, `${port}`), 'utf8').trim();
  const instances = [0, 1].map(() =>
    createServer(({ socket }, response) => {
      const port = socket.localPort ?? 0;
      response.writeHead(broken.has(`${runs(port)} ${ports.indexOf(port)}`) ? 503 : 200).end();
    }),
  );
  for (const instance of instances) await once(instance.listen(0, '127.0.0.1'), 'listening');
  const ports = instances.map((instance) => (instance.address() as AddressInfo).port);
  for (const port of ports) writeFileSync(join(state, `${port}`), 'old');

  return {
    broken,
    async update(changed: Partial<typeof PROGRAMS> = {}, settings: NodeJS.ProcessEnv = {}) {
      for (const [name, lines] of Object.entries({ ...PROGRAMS, ...changed })) {
        writeFileSync(join(programs, name), `#!/bin/sh\n${lines}\n`);
        chmodSync(join(programs, name), 0o755);
      }
      const script = spawn(join(here, 'scripts/update-service.sh'), {
        stdio: 'ignore',
        env: {
          PATH: `${programs}:${process.env.PATH}`,
          HERE: here,
          STATE: state,
          PORTS: ports.join(' '),
          PROCESS: `${process.pid}`,
          TRELLANE_UPDATE_PATIENCE: '1',
          ...settings,
        },
      });
      await once(script, 'exit');
      return {
        worked: script.exitCode === 0,
        lies: readFileSync(join(here, 'build'), 'utf8').trim(),
        runs: ports.map(runs),
      };
    },
    restarts: () =>
      existsSync(join(state, 'restarts'))
        ? readFileSync(join(state, 'restarts'), 'utf8').trim().split('\n').map(Number)
        : [],
    ports,
    left: () => readdirSync(folder).filter((name) => name.startsWith('trellane')),
    close: () => {
      for (const instance of instances) instance.close();
    },
  };
}

const OLD = { worked: false, lies: 'old', runs: ['old', 'old'] };
const NEW = { worked: true, lies: 'new', runs: ['new', 'new'] };

test.each<[string, Partial<typeof PROGRAMS>]>([
  ['nothing can be fetched', { git: 'exit 1' }],
  ['no package can be fetched', { npm: 'exit 1' }],
  ['it cannot be built', { npm: '[ "$1" != run ]' }],
  ['its shell is ended while it builds', { npm: 'kill -HUP $PPID' }],
  ['its machine goes off while it builds', { npm: 'kill -KILL $PPID' }],
])('an update changes nothing when %s, and works the next time', async (_, changed) => {
  const service = await installed();
  expect(await service.update(changed)).toEqual(OLD);
  expect(service.restarts()).toEqual([]);
  expect(await service.update()).toEqual(NEW);
  expect(service.left()).toEqual(['trellane', 'trellane-former', 'trellane.lock']);
  service.close();
});

test.each([
  ['does not come up', 'new 0', 1],
  ['comes up in the first instance alone', 'new 1', 2],
])('the former build returns when the new one %s', async (_, state, count) => {
  const service = await installed();
  service.broken.add(state);
  expect(await service.update()).toEqual(OLD);
  // The other one is left alone until the first one works.
  const [first = 0, second = 0] = service.ports;
  const [there, back] = [
    [first, second].slice(0, count),
    [first, second].slice(0, count).reverse(),
  ];
  expect(service.restarts()).toEqual([...there, ...back]);
  service.broken.clear();
  expect(await service.update()).toEqual(NEW);
  service.close();
});

test('an update that failed takes no room on the disk', async () => {
  const service = await installed();
  expect(await service.update({ npm: 'exit 1' })).toEqual(OLD);
  expect(service.left()).toEqual(['trellane', 'trellane.lock']);
  service.broken.add('new 0');
  expect(await service.update()).toEqual(OLD);
  expect(service.left()).toEqual(['trellane', 'trellane.lock']);
  service.close();
});

test('a build that ends at its start is given up at once', async () => {
  const service = await installed();
  service.broken.add('new 0');
  const patient = { CRASHES: 'new', TRELLANE_UPDATE_PATIENCE: '100000' };
  expect(await service.update({}, patient)).toEqual(OLD);
  service.close();
});

test('a program that has taken the port of an instance does not pass for the new build', async () => {
  const service = await installed();
  expect(await service.update({}, { PROCESS: `${process.ppid}` })).toEqual(OLD);
  expect(await service.update()).toEqual(NEW);
  service.close();
});

test('a build that was never seen working does not become the former one', async () => {
  const service = await installed();
  const killed = PROGRAMS.systemctl.replace('restart)', 'restart) kill -KILL $PPID;');
  expect(await service.update({ systemctl: killed })).toMatchObject({ lies: 'new' });
  service.broken.add('new 0');
  expect(await service.update()).toEqual(OLD);
  service.close();
});
