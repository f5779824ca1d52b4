import { resolve } from 'node:path';

/** What a copied website's own code may reach while this computer runs it. */
export interface ContainedPhp {
  php: string;
  /** Folders that it may read, beside the one in which it may write. */
  folders?: readonly string[];
  /** Single files that it may read. */
  files: readonly string[];
  work: string;
  databaseSocket: string;
  /** Where it answers: a port of this computer or a Unix socket. */
  port?: number;
  socket?: string;
  /** The one program that may be started in PHP's place, and then has processes of its own. */
  executable?: string;
}

const quoted = (kind: 'subpath' | 'literal' | 'path-literal') => (path: string) =>
  `(${kind} ${JSON.stringify(path)})`;

const SYSTEM_FOLDERS = ['/System', '/usr/lib', '/usr/share/zoneinfo'];
const SYSTEM_FILES = ['/', '/private/etc/ssl/openssl.cnf', '/dev/urandom', '/dev/null'];

/**
 * The sandbox policy for it. Copied code is strange code: it may carry what a host had put there, and calls home.
 * It gets no file, program or address that the website itself doesn't need.
 */
export function containedPhpProfile(options: ContainedPhp): string {
  const { php, folders = [], files, work, databaseSocket, port, socket, executable } = options;
  const installation = resolve(php, '../../..');
  const readable = [
    ...[...folders, work, ...SYSTEM_FOLDERS, installation].map(quoted('subpath')),
    ...[databaseSocket, ...files, ...SYSTEM_FILES].map(quoted('literal')),
  ];
  const listens = [
    ...(port === undefined ? [] : [`(local tcp "localhost:${port}")`]),
    ...(socket === undefined ? [] : [`(local unix-socket ${quoted('path-literal')(socket)})`]),
  ];
  return [
    '(version 1)',
    '(allow default)',
    `(deny file-read-data (require-not (require-any ${readable.join(' ')})))`,
    `(deny file-write* (require-not (require-any ${quoted('subpath')(work)} (literal "/dev/null"))))`,
    '(deny process-exec)',
    `(allow process-exec ${quoted('literal')(executable ?? php)})`,
    '(deny file-link)',
    '(deny signal)',
    '(allow signal (target self))',
    ...(executable ? ['(allow signal (target children))'] : []),
    '(deny network*)',
    ...listens.map((place) => `(allow network-bind network-inbound ${place})`),
    `(allow network-outbound (remote unix-socket ${quoted('path-literal')(databaseSocket)}))`,
  ].join('\n');
}
