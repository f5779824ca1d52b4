import { mkdir } from 'node:fs/promises';
import { join } from 'node:path';
import { atomicFile } from '../../base/files/index.ts';
import { PROOF } from './proof.ts';

export const SSH_HOST = 'trellane-site';
/** The way to a conversation's own website, from its working folder. */
export const OWN_CONFIG = '.trellane/ssh-config';

/** A path as one word of the SSH client's configuration. */
export const sshQuote = (text: string) =>
  `"${text.replaceAll('\\', '\\\\').replaceAll('"', '\\"')}"`;

interface ClientFiles {
  folder: string;
  port: number;
  user: string;
  /** One line each. */
  clientKey: string;
  hostKey: string;
  /** Where the client finds its private key: behind an agent's socket, or in a file. */
  secret: { agent: string } | { file: string };
}

/** Writes what the system's SSH client needs to reach the relay, and answers the configuration's path. */
export async function writeClientFiles(files: ClientFiles): Promise<string> {
  const { folder, port, user, clientKey, hostKey, secret } = files;
  const [publicKey, knownHosts, config] = ['local-identity.pub', 'known-hosts', 'ssh-config'].map(
    (name) => join(folder, name),
  ) as [string, string, string];
  await mkdir(folder, { recursive: true, mode: 0o700 });
  await atomicFile(publicKey, `${clientKey}\n`);
  await atomicFile(knownHosts, `[127.0.0.1]:${port} ${hostKey}\n`);

  const directives = [
    'HostName 127.0.0.1',
    `Port ${port}`,
    `User ${user}`,
    `IdentityAgent ${'agent' in secret ? sshQuote(secret.agent) : 'none'}`,
    `IdentityFile ${sshQuote('agent' in secret ? publicKey : secret.file)}`,
    'IdentitiesOnly yes',
    'BatchMode yes',
    `UserKnownHostsFile ${sshQuote(knownHosts)}`,
    'StrictHostKeyChecking yes',
    'ForwardAgent no',
    'ClearAllForwardings yes',
    'ControlMaster no',
    `SendEnv ${PROOF}`,
    'LogLevel ERROR',
  ];
  await atomicFile(
    config,
    [`Host ${SSH_HOST}`, ...directives.map((line) => `  ${line}`), ''].join('\n'),
  );
  return config;
}
