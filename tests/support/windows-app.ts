import { execFileSync } from 'node:child_process';
import { createHash } from 'node:crypto';
import { existsSync, mkdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { delimiter, join, win32 } from 'node:path';
import { fileURLToPath } from 'node:url';
import { layOutApp } from './mac-app.ts';

export const canSignForWindows = existsSync('/usr/bin/osslsigncode');

const PUBLISHER = /publisherName: (.+)/.exec(
  readFileSync(new URL('../../electron-builder.yml', import.meta.url), 'utf8'),
)?.[1];
const powershell = fileURLToPath(new URL('powershell.mjs', import.meta.url));

/** The built program as a packaged app of Windows, and those who sign installers for it. */
export function packageWindowsApp(folder: string, version: string) {
  const { program, resources } = layOutApp(join(folder, 'Trellane.app'), version, 'win32');
  writeFileSync(
    join(resources, 'app-update.yml'),
    `updaterCacheDirName: trellane-updater\npublisherName: ${PUBLISHER}\n`,
  );
  const tools = join(folder, 'tools');
  mkdirSync(tools);
  const place = (file: string, script: string) =>
    writeFileSync(file, `#!/bin/sh\n${script}\n`, { mode: 0o755 });
  const authority = createAuthority(join(folder, 'trusted'));
  place(join(tools, 'chcp'), '');
  place(
    join(tools, 'powershell.exe'),
    `exec '${process.execPath}' '${powershell}' '${authority.certificate}' "$@"`,
  );
  // The system's programs, by the names under which Windows has them.
  const system = (name: string) => join(tools, win32.join(tools, 'System32', name));
  const installing = join(folder, 'installing');
  const reopened = join(folder, 'reopened.txt');
  place(
    system('tasklist.exe'),
    `[ -e '${installing}' ] && echo '"Brightfen-Trellane-1.3.0-windows-x64.exe","7"'`,
  );
  place(
    system('cmd.exe'),
    `while [ -e '${installing}' ]; do sleep 0.1; done; printf '%s\\n' "$TRELLANE_PROGRAM" "$TRELLANE_SWITCHES" > '${reopened}'`,
  );
  // In a folder of its own: what the updater tells the shell of Windows leaves a file "NUL" there with this one's.
  const start = join(tools, 'trellane');
  place(start, `cd '${tools}' && exec '${program}' "$@"`);
  // Starts what this system can't run by itself, as an installer for Windows is here.
  const started = join(folder, 'started.txt');
  place(join(resources, 'elevate.exe'), `printf '%s\\n' "$@" > '${started}'`);
  return {
    program: start,
    executable: program,
    environment: {
      APPDATA: join(folder, 'AppData'),
      PATH: [tools, process.env.PATH].join(delimiter),
      SYSTEMROOT: tools,
    },
    /** Whether an installer is at its work. */
    setInstalling: (isInstalling: boolean) =>
      isInstalling ? writeFileSync(installing, '') : rmSync(installing),
    /** The program that was to be opened after it, and its switches. */
    reopened: () => (existsSync(reopened) ? readFileSync(reopened, 'utf8').trim().split('\n') : []),
    /** The installer that was started, and its arguments. */
    started: () => (existsSync(started) ? readFileSync(started, 'utf8').trim().split('\n') : []),
    ours: authority.signer(PUBLISHER ?? ''),
    somebodyElse: authority.signer('Somebody Else'),
    /** Bears our name, which nobody has checked. */
    pretender: createAuthority(join(folder, 'unknown')).signer(PUBLISHER ?? ''),
  };
}

type Signer = (program: string, signed: string) => void;

function createAuthority(folder: string) {
  mkdirSync(folder);
  const run = (program: string, ...args: string[]) =>
    execFileSync(program, args, { cwd: folder, stdio: 'ignore' });
  const newKey = ['-newkey', 'rsa:2048', '-nodes'];
  run('openssl', 'req', '-x509', ...newKey, '-subj', '/CN=CA', '-keyout', 'ca.key', '-out', 'ca');
  writeFileSync(join(folder, 'use'), 'extendedKeyUsage=codeSigning\n');
  return {
    certificate: join(folder, 'ca'),
    signer(name: string): Signer {
      const [key, request, certificate] = [`${name}.key`, `${name}.csr`, `${name}.pem`];
      run('openssl', 'req', ...newKey, '-subj', `/CN=${name}`, '-keyout', key, '-out', request);
      const by = ['-CA', 'ca', '-CAkey', 'ca.key', '-CAcreateserial', '-extfile', 'use'];
      run('openssl', 'x509', '-req', '-in', request, ...by, '-out', certificate);
      return (program, signed) =>
        void run(
          'osslsigncode',
          ...['sign', '-certs', certificate, '-key', key, '-in', program, '-out', signed],
        );
    },
  };
}

/** Puts an installer into the service's folder of releases, as the newest of its channel. */
export function publishWindowsApp(updates: string, version: string, sign: Signer) {
  const exe = `Brightfen-Trellane-${version}-windows-x64.exe`;
  const unsigned = join(updates, `${version}.unsigned`);
  writeFileSync(unsigned, emptyProgram());
  sign(unsigned, join(updates, exe));
  const content = readFileSync(join(updates, exe));
  const sha512 = createHash('sha512').update(content).digest('base64');
  const files = [{ url: exe, sha512, size: content.length }];
  writeFileSync(join(updates, 'latest.yml'), JSON.stringify({ version, files }));
  const entry = { version, signed: true, files: { exe } };
  writeFileSync(
    join(updates, 'windows-releases.json'),
    JSON.stringify({ rings: { stable: entry } }),
  );
}

/** The headers of a 64-bit program for Windows, without any code. */
function emptyProgram() {
  const program = Buffer.alloc(1024);
  const headers = 64;
  program.write('MZ');
  program.writeUInt32LE(headers, 60);
  program.write('PE\0\0', headers, 'latin1');
  const description = headers + 4;
  program.writeUInt16LE(0x8664, description);
  program.writeUInt16LE(240, description + 16);
  program.writeUInt16LE(0x22, description + 18);
  const optional = description + 20;
  program.writeUInt16LE(0x20b, optional);
  program.writeUInt32LE(16, optional + 108);
  return program;
}
